#pragma once
#include "protocol/cipher.hpp"
#include "protocol/fragments.hpp"
#include "protocol/resender.hpp"

namespace orvane_yorn::protocol {

// One end of a connection after the first handshake, the client's or the server's: ids, keys, acknowledgements,
// resending and pings. It has neither socket nor clock.
class Endpoint {
public:
    using Transmit = std::function<void(std::string_view datagram)>;

    Endpoint(Direction outgoing, Transmit transmit, Pace pace = {});

    // From now on only these keys count, apart from the end of the key agreement.
    void agree(std::string shared_iv, Moment now);
    bool has_agreed() const { return agreed.has_value(); }
    // The server has let the client in, so it has all that was sent. From now on the packets carry this id.
    void entered_as(std::uint16_t id);

    // These leave with the next `tick`, under the keys that hold now.
    void send_command(std::string line);
    void send_fragment(const Fragment& fragment);
    // A packet that is not resent.
    void send_once(PacketType type, std::uint8_t flags, std::string_view payload);

    // Gives the payload of a voice or whisper packet, lent until the next call, and deals with all others itself.
    std::optional<std::string_view> receive(const Packet& packet, Moment now);
    // Each command once and in order. After a failure the connection is of no more use.
    std::optional<Result<std::string>> next_command();

    // Sends what is due, and tells when to be called again.
    Moment tick(Moment now);
    std::size_t unacknowledged() const { return resender.waiting(); }
    const RoundTrip& round_trip() const { return resender.round_trip; }
    // Whether several pings in a row went unanswered.
    bool is_in_doubt(Moment now) const { return agreed && now - last_answer > 3 * pace.ping; }
    // The packets leave from another address now. Should the server not know the client there, that soon shows.
    void moved(Moment now);
    bool is_lost(Moment now) const;

private:
    struct Ping {
        std::uint16_t id;
        Moment sent;
    };

    void send_under(Cipher& cipher, PacketType type, std::uint8_t flags, std::string_view bytes);
    bool open(Cipher& cipher, const Packet& packet);
    bool first_key_counts(Moment now) const { return !agreed || now < agreed_at + pace.silence; }
    void on_command(const Packet& packet, Moment now);
    void on_ack(const Packet& packet, Moment now);
    void on_pong(Moment now);
    void ping(Moment now);

    const Direction outgoing;
    const Transmit transmit;
    const Pace pace;
    std::uint16_t client_id = 0;

    Cipher first;
    std::optional<Cipher> agreed;
    Moment agreed_at, last_answer, next_ping;
    Serial end_of_handshake = 0; // of the commands received

    std::array<Serial, packet_types> last_sent{}, last_received{};
    Resender resender;
    Assembler commands, low_commands;
    std::deque<Ping> pings;
    std::string datagram, payload; // kept for their room
};

} // namespace orvane_yorn::protocol
