#include "voice/feed.hpp"

namespace orvane_yorn::voice {

void Feed::add_to(dsp::Block& left, dsp::Block& right, float gain)
{
    // Pictures don't wait either, so neither does much sound.
    constexpr std::size_t most_backlog_ms = 80, largest_cushion_ms = 200;
    auto values = [](std::size_t ms) { return 2 * ms * dsp::samples_per_ms; };
    if (queue.size() > values(cushion_ms + most_backlog_ms))
        queue.keep_newest(values(cushion_ms));
    std::array<float, 2 * dsp::block_size> room;
    if (queue.size() < (waits ? values(cushion_ms) : room.size())) {
        if (!std::exchange(waits, true))
            cushion_ms = std::min(cushion_ms + 20, largest_cushion_ms);
        return;
    }
    waits = false;
    const std::span samples = queue.read(room);
    gain *= volume;
    for (std::size_t at = 0; at < dsp::block_size; ++at) {
        left[at] += samples[2 * at] * gain;
        right[at] += samples[2 * at + 1] * gain;
    }
}

} // namespace orvane_yorn::voice
