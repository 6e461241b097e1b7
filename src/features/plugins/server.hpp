#pragma once
#include "features/plugins/bridge.hpp"

namespace orvane_yorn::features::plugins {

// One port on 127.0.0.1 whose requests a plugin's page answers. The port is free again once this has gone; requests
// that have come are still answered.
class Server {
public:
    Server(App& app, const HostRef& host, Ref<GSocketListener> listener, std::uint16_t port);
    ~Server();

private:
    static Task<> accept(App* app, std::weak_ptr<Host> host, Ref<GSocketListener> listener, std::uint16_t port);

    const Ref<GSocketListener> listener;
    Tasks accepting;
};

extern const Operations server_operations;

} // namespace orvane_yorn::features::plugins
