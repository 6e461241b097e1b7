#pragma once
#include "voice/mixer.hpp"
#include "voice/sound_system.hpp"

namespace orvane_yorn::voice {

// An output stream's callback: the mixer's blocks at the device's rate, in portions of the device's size.
class Playback {
public:
    Playback(Mixer& mixer, StreamFormat format);

    // Allocates nothing and waits for nobody.
    void fill(std::span<std::byte> frames, unsigned delay_ms);

private:
    struct Side {
        dsp::Resampler resampler;
        dsp::Samples ready;
    };

    void render();

    Mixer& mixer;
    const StreamFormat format;
    Side left, right;
    std::size_t played = 0; // of what is ready
};

} // namespace orvane_yorn::voice
