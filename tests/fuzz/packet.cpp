/*
 * Plays a server to one client endpoint: each round of input gives a datagram and the steps that
 * go with it, such as sealing it, agreeing on keys or letting time pass. Sent datagrams must keep
 * to the largest size.
 */
#include "protocol/voice_packet.hpp"
#include "target.hpp"

namespace orvane_yorn {
namespace {

using namespace protocol;

// What happens along with a datagram. No changed packet has a right MAC, so it can be sealed here.
enum Step : std::uint8_t { Seal = 1, UnderAgreedKeys = 2, Agree = 4, SendCommand = 8, Wait = 16, LeaveLines = 32 };

void receive(Endpoint& client, std::string_view datagram, Moment now)
{
    const std::optional<Packet> packet = read_packet(Direction::FromServer, datagram);
    // The voice data must be the tail of the decrypted payload, so it can't reach beyond it.
    if (const auto payload = packet ? client.receive(*packet, now) : std::nullopt)
        if (const auto frame = read_voice(packet->header, *payload))
            fuzz::require(payload->ends_with(as_text(frame->payload)));
}

} // namespace

// Again and again: steps u8, size u16, datagram
void fuzz::try_input(std::string_view bytes)
{
    static const std::string shared_iv(64, 'v');
    static Cipher first, agreed(shared_iv);
    Endpoint client(Direction::ToServer, [](std::string_view sent) { require(sent.size() <= largest_packet); });
    Moment now;
    for (Reader input(bytes); !input.rest().empty();) {
        const auto steps = input.number<std::uint8_t>();
        const std::string given(input.take(input.number<std::uint16_t>() % 512));
        std::string datagram = given;
        // Only what reads as a packet can be sealed; anything else arrives unchanged. The agreed
        // keys may be used before the client has agreed.
        if (const auto packet = read_packet(Direction::FromServer, given); packet && (steps & Seal))
            (steps & UnderAgreedKeys ? agreed : first).seal(packet->header, 0, packet->payload, datagram);
        if ((steps & Agree) && !client.has_agreed())
            client.agree(shared_iv, now);
        if (steps & SendCommand)
            client.send_command(given);
        // Seven seconds at once lets timeouts come due without real waiting.
        now += std::chrono::milliseconds(steps & Wait ? 7000 : 1);
        client.tick(now);
        receive(client, datagram, now);
        // With LeaveLines nothing is fetched, so commands pile up within the client.
        while (const auto line = steps & LeaveLines ? std::nullopt : client.next_command())
            if (!*line)
                return;
    }
}

} // namespace orvane_yorn
