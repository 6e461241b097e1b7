#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace orvane_yorn::protocol {

// A voice or whisper packet as it arrived. The payload is only lent, and empty at the end of a burst.
struct VoiceFrame {
    std::uint16_t voice_id = 0;
    std::uint16_t client_id = 0;
    std::uint8_t codec = 0;
    bool whisper = false;
    bool reset_hint = false;
    std::span<const std::uint8_t> payload;
};

struct WhisperTargets {
    std::vector<std::uint64_t> channels;
    std::vector<std::uint16_t> clients;

    bool operator==(const WhisperTargets&) const = default;
};

// One frame of the own voice. Without Opus bytes it ends the burst.
struct Uplink {
    std::vector<std::uint8_t> opus;
    std::optional<WhisperTargets> whisper;
};

} // namespace orvane_yorn::protocol
