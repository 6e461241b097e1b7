#include "runtime/wait.hpp"

#include <glib-unix.h>

namespace orvane_yorn {

Task<bool> readable(int descriptor)
{
    Later<bool> ready;
    auto give = ready.giver();
    auto on_ready = +[](int, GIOCondition, gpointer data) -> gboolean {
        (*static_cast<decltype(give)*>(data))(true);
        return G_SOURCE_REMOVE;
    };
    const std::shared_ptr<GSource> source(g_unix_fd_source_new(descriptor, G_IO_IN), [](GSource* ended) {
        g_source_destroy(ended);
        g_source_unref(ended);
    });
    g_source_set_callback(source.get(), G_SOURCE_FUNC(on_ready), &give, nullptr);
    g_source_attach(source.get(), g_main_context_get_thread_default());
    co_return co_await ready;
}

} // namespace orvane_yorn
