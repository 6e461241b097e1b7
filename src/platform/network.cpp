#include "platform/network.hpp"

#include "base/descriptor.hpp"
#include "runtime/wait.hpp"

#include <algorithm>
#include <array>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

namespace orvane_yorn::platform {

// The kernel's messages about addresses. GIO's monitor would first ask a service that may be slow to answer.
Task<bool> network_change(Loop::Time longest)
{
    const Descriptor messages(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE));
    const sockaddr_nl addresses{.nl_family = AF_NETLINK, .nl_groups = RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR};
    bind(messages, reinterpret_cast<const sockaddr*>(&addresses), sizeof addresses);
    co_return (co_await within(longest, readable(messages))).value_or(false);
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
