/*
 * Serves a UDP socket on the loopback address from a GLib main loop. One GSource stands for both
 * the descriptor and a timer, so a datagram and a time that has come both end in `dispatch`, which
 * reads what is there and then calls `on_wake`.
 */
#include "standin/port.hpp"

#include <netinet/in.h>
#include <sys/socket.h>
#include <system_error>
#include <unistd.h>

namespace orvane_yorn::standin {
namespace {

struct Loopback {
    explicit Loopback(std::uint16_t port = 0)
        : address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}}
    {
    }
    sockaddr* raw() { return reinterpret_cast<sockaddr*>(&address); }
    std::uint16_t port() const { return ntohs(address.sin_port); }

    sockaddr_in address;
    socklen_t size = sizeof address;
};

} // namespace

Port::Port(std::uint16_t wanted, Handlers handlers)
    : handlers(std::move(handlers))
{
    bind_to(wanted);
    // One table serves all ports. Without `prepare` and `check` GLib goes by the descriptor and
    // the ready time alone.
    static GSourceFuncs calls{.dispatch = [](GSource*, GSourceFunc, gpointer port) -> gboolean {
        static_cast<Port*>(port)->dispatch();
        return G_SOURCE_CONTINUE;
    }};
    source = g_source_new(&calls, sizeof(GSource));
    // `dispatch` above does not call this function; it is set because GLib passes on `this` only
    // along with a callback.
    g_source_set_callback(
        source, [](gpointer) -> gboolean { return true; }, this, nullptr);
    watch = g_source_add_unix_fd(source, descriptor, G_IO_IN);
    g_source_attach(source, g_main_context_get_thread_default());
}

Port::~Port()
{
    g_source_destroy(source);
    g_source_unref(source);
    close(descriptor);
}

void Port::bind_to(std::uint16_t wanted)
{
    descriptor = socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    const int room = 1 << 20;
    setsockopt(descriptor, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    Loopback place(wanted);
    // With a `wanted` of 0 the system picks the port, and `getsockname` tells which.
    if (bind(descriptor, place.raw(), place.size) != 0 || getsockname(descriptor, place.raw(), &place.size) != 0) {
        // Built before `close`, which may overwrite errno.
        const std::system_error problem(errno, std::generic_category(), "the stand-in's port");
        close(descriptor);
        throw problem;
    }
    own = place.port();
}

void Port::send(std::uint16_t to, std::string_view datagram) const
{
    Loopback place(to);
    sendto(descriptor, datagram.data(), datagram.size(), 0, place.raw(), place.size);
}

// A socket that is connected to itself hears nobody else, and the system tells them that the port is closed.
void Port::shut()
{
    Loopback itself(own);
    if (connect(descriptor, itself.raw(), itself.size) != 0)
        throw std::system_error(errno, std::generic_category(), "shutting the stand-in's port");
}

void Port::reopen()
{
    // The watch goes before its descriptor is closed, or the loop could poll a number that is no
    // longer this socket's.
    g_source_remove_unix_fd(source, watch);
    close(descriptor);
    bind_to(own);
    watch = g_source_add_unix_fd(source, descriptor, G_IO_IN);
}

void Port::dispatch()
{
    // Cleared first: a ready time that has passed would fire again and again, and clearing it
    // later would undo what the handlers ask for.
    wake_at(-1);
    // After 256 datagrams the main loop gets its turn; whatever is left keeps the descriptor
    // readable and brings the next dispatch.
    for (int count = 0; count < 256; ++count) {
        char datagram[1500];
        Loopback from;
        const ssize_t size = recvfrom(descriptor, datagram, sizeof datagram, 0, from.raw(), &from.size);
        if (size < 0)
            break;
        handlers.on_datagram(from.port(), {datagram, static_cast<std::size_t>(size)});
    }
    handlers.on_wake();
}

} // namespace orvane_yorn::standin
