#pragma once
#include "protocol/resender.hpp"
#include "resolve/resolve.hpp"

#include <array>

namespace orvane_yorn::link {

// A UDP socket that hears one address only, and never waits.
class Socket {
public:
    static Result<Socket> to(const resolve::Address& server);

    // What can't leave is lost, as it could be anywhere on the way.
    void send(std::string_view datagram);
    // Lent until the next call; nothing when nothing waits.
    std::optional<std::string_view> receive();
    // Takes the machine's newest address on the way to the server; tells whether that is another one.
    bool follow_own_address();
    // Whether the other host has said so since the last call.
    bool found_port_closed() { return std::exchange(refused, false); }
    int descriptor() const { return g_socket_get_fd(socket); }

private:
    resolve::Address server;
    std::string own_ip;
    Ref<GSocket> socket;
    bool refused = false;
    std::array<char, protocol::largest_packet + 1> buffer; // one more, so that a longer datagram shows
};

} // namespace orvane_yorn::link
