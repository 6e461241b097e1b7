#pragma once
#include "protocol/endpoint.hpp"
#include "protocol/voice_frame.hpp"

namespace orvane_yorn::protocol {

// voice id u16, talking client u16, codec u8, data. The frame points into the payload.
std::optional<VoiceFrame> read_voice(const Header& header, std::string_view payload);

// Turns the own frames into packets.
class VoiceWriter {
public:
    // A frame too long for a packet is lost like one on the way.
    void send(Endpoint& endpoint, const Uplink& frame, bool encrypted);

private:
    void begin_payload();
    void whisper(Endpoint& endpoint, std::uint8_t flags, const WhisperTargets& targets, std::string_view opus);

    std::uint16_t voice_id = 0;
    std::size_t frames_in_burst = 0;
    std::string payload;
};

} // namespace orvane_yorn::protocol
