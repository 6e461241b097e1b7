#include "protocol/voice_packet.hpp"

#include "protocol/bytes.hpp"

namespace orvane_yorn::protocol {
namespace {

constexpr std::uint8_t opus_for_speech = 4;
constexpr std::size_t frames_with_reset_hint = 5;
constexpr std::size_t room = largest_payload(Direction::ToServer);

// Takes as many as fit into the space, and lessens it. A packet has no room for more than a byte can count.
template <typename Id> std::span<const Id> take_fitting(std::span<const Id>& ids, std::size_t& space)
{
    const std::span<const Id> taken = ids.first(std::min(ids.size(), space / sizeof(Id)));
    ids = ids.subspan(taken.size());
    space -= taken.size_bytes();
    return taken;
}

} // namespace

std::optional<VoiceFrame> read_voice(const Header& header, std::string_view payload)
{
    Reader reader(payload);
    const VoiceFrame frame{.voice_id = reader.number<std::uint16_t>(),
                           .client_id = reader.number<std::uint16_t>(),
                           .codec = reader.number<std::uint8_t>(),
                           .whisper = header.type == PacketType::Whisper,
                           .reset_hint = (header.flags & flag::reset_hint) != 0,
                           .payload = {octets(reader.rest()), reader.rest().size()}};
    return reader.ok() ? std::optional(frame) : std::nullopt;
}

// voice id u16, codec u8, data
void VoiceWriter::send(Endpoint& endpoint, const Uplink& frame, bool encrypted)
{
    const std::uint8_t flags =
        (encrypted ? 0 : flag::unencrypted) | (frames_in_burst < frames_with_reset_hint ? flag::reset_hint : 0);
    frames_in_burst = frame.opus.empty() ? 0 : frames_in_burst + 1;
    ++voice_id;
    if (frame.whisper)
        return whisper(endpoint, flags, *frame.whisper, as_text(frame.opus));
    begin_payload();
    payload += as_text(frame.opus);
    if (payload.size() <= room)
        endpoint.send_once(PacketType::Voice, flags, payload);
}

void VoiceWriter::begin_payload()
{
    payload.clear();
    append(payload, voice_id);
    append(payload, opus_for_speech);
}

// voice id u16, codec u8, number of channels u8, number of clients u8, channel ids u64, client ids u16, data
// Targets that don't fit go into further packets with the same voice id.
void VoiceWriter::whisper(Endpoint& endpoint, std::uint8_t flags, const WhisperTargets& targets, std::string_view opus)
{
    constexpr std::size_t fixed = 5;
    std::span channels_left(targets.channels);
    std::span clients_left(targets.clients);
    while (fixed + opus.size() <= room) {
        std::size_t space = room - fixed - opus.size();
        const auto channels = take_fitting(channels_left, space);
        const auto clients = take_fitting(clients_left, space);
        if (channels.empty() && clients.empty())
            return;
        begin_payload();
        append<std::uint8_t>(payload, channels.size());
        append<std::uint8_t>(payload, clients.size());
        for (std::uint64_t channel : channels)
            append(payload, channel);
        for (std::uint16_t client : clients)
            append(payload, client);
        endpoint.send_once(PacketType::Whisper, flags, payload += opus);
    }
}

} // namespace orvane_yorn::protocol
