#pragma once
#include <functional>
#include <memory>
#include <span>
#include <string>

namespace orvane_yorn::video {

// Plays the sound of a watched screen, and falls silent when it goes. The video thread uses it.
class Speaker {
public:
    virtual ~Speaker() = default;

    virtual void set_volume(double factor) = 0;
    // Interleaved stereo at 48 kHz.
    virtual void play(std::span<const float> stereo) = 0;
};

// For what comes through that connection.
using OpenSpeaker = std::function<std::unique_ptr<Speaker>(const std::string& connection_id)>;

} // namespace orvane_yorn::video
