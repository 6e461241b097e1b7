#pragma once
#include "voice/dsp.hpp"

namespace orvane_yorn::voice {

// Sound that has waited longer than it needs to for some seconds, as after a stall of the network, would stay late. It
// is played a little faster: the less there is to make up for, the less anybody notices.
class CatchUp {
public:
    static constexpr std::size_t most_frames = dsp::block_size + 16;

    // Once for each block: how many frames to take for it. So many wait, and `needed` keep the flow even.
    std::size_t frames_for_block(std::size_t waiting, std::size_t needed)
    {
        constexpr int blocks_watched = 200;
        constexpr std::size_t blocks_to_make_up = 1000;
        least_waiting = std::min(least_waiting, waiting);
        if (++blocks == blocks_watched) {
            const std::size_t surplus = least_waiting - std::min(least_waiting, needed);
            extra = (surplus + blocks_to_make_up - 1) / blocks_to_make_up;
            least_waiting = SIZE_MAX;
            blocks = 0;
        }
        return std::min(dsp::block_size + extra, most_frames);
    }

private:
    std::size_t least_waiting = SIZE_MAX, extra = 0;
    int blocks = 0;
};

// The first samples become a block of all of them.
template <typename T> std::span<T> squeeze(std::span<T> samples, std::size_t channels)
{
    const std::size_t frames = samples.size() / channels;
    if (frames <= dsp::block_size)
        return samples;
    for (std::size_t at = 0; at < dsp::block_size; ++at) {
        const T* frame = &samples[at * frames / dsp::block_size * channels];
        const float part = float(at * frames % dsp::block_size) / dsp::block_size;
        for (std::size_t channel = 0; channel < channels; ++channel)
            samples[at * channels + channel] =
                T(std::lerp(float(frame[channel]), float(frame[channel + channels]), part));
    }
    return samples.first(dsp::block_size * channels);
}

} // namespace orvane_yorn::voice
