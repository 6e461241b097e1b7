#include "voice/feed.hpp"

namespace orvane_yorn::voice {
namespace {

constexpr std::size_t values(std::size_t ms)
{
    return 2 * ms * dsp::samples_per_ms;
}

} // namespace

void Feed::add_to(dsp::Block& left, dsp::Block& right, float gain)
{
    // Pictures don't wait either, so neither does much sound.
    constexpr std::size_t most_backlog_ms = 80, largest_cushion_ms = 200, hurry = 2;
    if (queue.size() > values(cushion_ms + most_backlog_ms))
        queue.keep_newest(values(cushion_ms));
    std::array<float, 2 * (dsp::block_size + hurry)> room{};
    const std::size_t frames = dsp::block_size + (lags() ? hurry : 0);
    if (queue.size() < (waits ? values(cushion_ms) : 2 * frames)) {
        if (!std::exchange(waits, true))
            cushion_ms = std::min(cushion_ms + 20, largest_cushion_ms);
        return;
    }
    waits = false;
    queue.read(std::span(room).first(2 * frames));
    gain *= volume;
    for (std::size_t at = 0; at < dsp::block_size; ++at) {
        const float* frame = &room[at * frames / dsp::block_size * 2];
        const float part = float(at * frames % dsp::block_size) / dsp::block_size;
        left[at] += std::lerp(frame[0], frame[2], part) * gain;
        right[at] += std::lerp(frame[1], frame[3], part) * gain;
    }
}

bool Feed::lags()
{
    constexpr int blocks_watched = 500;
    least_waiting = std::min(least_waiting, queue.size());
    if (++blocks == blocks_watched) {
        hurries = least_waiting > values(40);
        least_waiting = SIZE_MAX;
        blocks = 0;
    }
    return hurries;
}

} // namespace orvane_yorn::voice
