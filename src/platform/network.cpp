#include "platform/network.hpp"

#include "runtime/wait.hpp"

#include <algorithm>
#include <array>
#include <glib-unix.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>
#include <unistd.h>

namespace orvane_yorn::platform {
namespace {

using Giver = Later<bool>::Giver;

// The kernel's messages about addresses. GIO's monitor would first ask a service that may be slow to answer.
class Watch {
public:
    explicit Watch(Giver on_message)
        : on_message(std::move(on_message))
    {
        const sockaddr_nl groups{.nl_family = AF_NETLINK, .nl_groups = RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR};
        if (descriptor < 0 || bind(descriptor, reinterpret_cast<const sockaddr*>(&groups), sizeof groups) != 0)
            return;
        source = g_unix_fd_source_new(descriptor, G_IO_IN);
        auto tell = +[](int, GIOCondition, gpointer data) -> gboolean {
            (*static_cast<Giver*>(data))(true);
            return G_SOURCE_REMOVE;
        };
        g_source_set_callback(source, G_SOURCE_FUNC(tell), &this->on_message, nullptr);
        g_source_attach(source, g_main_context_get_thread_default());
    }
    Watch(const Watch&) = delete;
    ~Watch()
    {
        if (source) {
            g_source_destroy(source);
            g_source_unref(source);
        }
        if (descriptor >= 0)
            close(descriptor);
    }

private:
    Giver on_message;
    const int descriptor = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE);
    GSource* source = nullptr;
};

} // namespace

Task<bool> network_change(Loop::Time longest)
{
    Later<bool> change;
    const Loop::Timer limit = Loop::here().after(longest, [give = change.giver()] { give(false); });
    const Watch watch(change.giver());
    co_return co_await change;
}

// Connecting such a socket sends nothing, and the addresses belong to nobody.
bool has_way_out()
{
    return std::ranges::any_of(std::array{"192.0.2.1", "2001:db8::1"}, [](const char* anywhere) {
        const Ref<GSocketAddress> address(g_inet_socket_address_new_from_string(anywhere, 9));
        const Ref<GSocket> socket(
            g_socket_new(g_socket_address_get_family(address), G_SOCKET_TYPE_DATAGRAM, G_SOCKET_PROTOCOL_UDP, nullptr));
        return socket && g_socket_connect(socket, address, nullptr, nullptr);
    });
}

} // namespace orvane_yorn::platform
