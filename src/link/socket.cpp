#include "link/socket.hpp"

#include "link/refusals.hpp"

#include <sys/socket.h>

namespace orvane_yorn::link {
namespace {

bool has_no_way(const Failure& failure)
{
    return failure.is(G_IO_ERROR, G_IO_ERROR_NETWORK_UNREACHABLE)
        || failure.is(G_IO_ERROR, G_IO_ERROR_HOST_UNREACHABLE);
}

} // namespace

Result<Socket> Socket::to(const resolve::Address& server)
{
    const Ref<GSocketAddress> address = server.socket_address();
    Failure failure;
    Socket made{};
    made.socket = Ref<GSocket>(g_socket_new(g_socket_address_get_family(address), G_SOCKET_TYPE_DATAGRAM,
                                            G_SOCKET_PROTOCOL_UDP, failure.slot()));
    if (!made.socket || !g_socket_connect(made.socket, address, nullptr, failure.slot()))
        return has_no_way(failure) ? fail("error.serverUnreachable", {}, no_network) : fail(verbatim(failure.text()));
    // A large server's directory comes in one burst. The system may grant less.
    g_socket_set_option(made.socket, SOL_SOCKET, SO_RCVBUF, 1 << 20, nullptr);
    made.server = server;
    if (const Ref<GSocketAddress> own{g_socket_get_local_address(made.socket, nullptr)})
        made.own_ip =
            take_text(g_inet_address_to_string(g_inet_socket_address_get_address(G_INET_SOCKET_ADDRESS(own.get()))));
    return made;
}

// A connected socket keeps the address that it began with, also when the machine has moved to another network.
bool Socket::follow_own_address()
{
    Result<Socket> fresh = to(server);
    if (!fresh || fresh->own_ip == own_ip)
        return false;
    *this = std::move(*fresh);
    return true;
}

// Past GIO, which makes an error object each time that nothing waits.
void Socket::send(std::string_view datagram)
{
    if (::send(descriptor(), datagram.data(), datagram.size(), MSG_DONTWAIT) < 0)
        refused |= errno == ECONNREFUSED;
}

std::optional<std::string_view> Socket::receive()
{
    const ssize_t size = recv(descriptor(), buffer.data(), buffer.size(), MSG_DONTWAIT);
    if (size >= 0)
        return std::string_view(buffer.data(), size);
    refused |= errno == ECONNREFUSED;
    return {};
}

} // namespace orvane_yorn::link
