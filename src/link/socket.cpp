#include "link/socket.hpp"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

namespace orvane_yorn::link {

Bell::Bell()
    : descriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))
{
    if (descriptor < 0)
        throw std::system_error(errno, std::generic_category(), "eventfd");
}

Bell::~Bell()
{
    close(descriptor);
}

void Bell::ring() const
{
    eventfd_write(descriptor, 1);
}

void Bell::wait(protocol::Moment until, int also) const
{
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(until - protocol::Clock::now());
    pollfd watched[] = {{descriptor, POLLIN}, {also, POLLIN}};
    poll(watched, 2, static_cast<int>(std::clamp<std::chrono::milliseconds>(left, 0ms, 1min).count()));
    if (eventfd_t rings; watched[0].revents)
        eventfd_read(descriptor, &rings);
}

Result<Socket> Socket::to(const resolve::Address& server)
{
    const Ref<GSocketAddress> address = server.socket_address();
    Failure failure;
    Socket made{};
    made.socket = Ref<GSocket>(g_socket_new(g_socket_address_get_family(address), G_SOCKET_TYPE_DATAGRAM,
                                            G_SOCKET_PROTOCOL_UDP, failure.slot()));
    if (!made.socket || !g_socket_connect(made.socket, address, nullptr, failure.slot()))
        return fail(failure.text());
    // A large server's directory comes in one burst. The system may grant less.
    g_socket_set_option(made.socket, SOL_SOCKET, SO_RCVBUF, 1 << 20, nullptr);
    return made;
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
