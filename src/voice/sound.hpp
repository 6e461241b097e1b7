#pragma once
#include "voice/dsp.hpp"

#include <atomic>

namespace orvane_yorn::voice {

// A sound file that one thread is playing.
class Sound {
public:
    Sound(dsp::Samples samples, float volume)
        : samples(std::move(samples))
        , volume(volume)
    {
    }

    // From any thread.
    bool is_over() const { return position == samples.size(); }

    // Adds its next samples.
    void add_to(std::span<float> sum)
    {
        const std::size_t start = position, count = std::min(sum.size(), samples.size() - start);
        for (std::size_t at = 0; at < count; ++at)
            sum[at] += samples[start + at] * volume;
        position = start + count;
    }

private:
    const dsp::Samples samples;
    const float volume;
    std::atomic<std::size_t> position = 0;
};

} // namespace orvane_yorn::voice
