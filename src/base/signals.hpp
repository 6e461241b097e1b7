#pragma once
#include <functional>
#include <glib-object.h>

namespace orvane_yorn {

// Connects a lambda to a signal. It names the signal's parameters, the sender first, and returns what the signal does.
template <typename Answer, typename... Parameters>
void connect_function(void* sender, const char* signal, std::function<Answer(Parameters...)> handler)
{
    using Function = decltype(handler);
    auto call =
        +[](Parameters... values, gpointer data) -> Answer { return (*static_cast<Function*>(data))(values...); };
    auto release = [](gpointer data, GClosure*) { delete static_cast<Function*>(data); };
    g_signal_connect_data(sender, signal, GCallback(call), new Function(std::move(handler)), release, GConnectFlags{});
}

template <typename Lambda> void connect(void* sender, const char* signal, Lambda handler)
{
    connect_function(sender, signal, std::function(std::move(handler)));
}

} // namespace orvane_yorn
