#pragma once
#include <functional>
#include <span>
#include <string>

namespace orvane_yorn::video {

// Plays the next piece of a watched screen's sound, interleaved stereo at 48 kHz, and falls silent when it goes. The
// video thread uses it.
using Speaker = std::function<void(std::span<const float> stereo, double volume)>;

// For what comes through that connection.
using OpenSpeaker = std::function<Speaker(const std::string& connection_id)>;

} // namespace orvane_yorn::video
