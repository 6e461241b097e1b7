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
    constexpr std::size_t most_backlog_ms = 80;
    if (queue.size() > values(cushion_ms + most_backlog_ms))
        queue.keep_newest(values(cushion_ms));
    std::array<float, 2 * CatchUp::most_frames> room;
    const std::size_t frames = catch_up.frames_for_block(queue.size() / 2, values(cushion_ms) / 2);
    const bool is_dry = queue.size() < (waits ? values(cushion_ms) : 2 * frames);
    fit_cushion(is_dry);
    if (is_dry)
        return;
    queue.read(std::span(room).first(2 * frames));
    squeeze(std::span(room).first(2 * frames), 2);
    gain *= volume;
    for (std::size_t at = 0; at < dsp::block_size; ++at) {
        left[at] += room[2 * at] * gain;
        right[at] += room[2 * at + 1] * gain;
    }
}

// It grows when a larger one would have bridged the gap, and shrinks again where there is none.
void Feed::fit_cushion(bool runs_dry)
{
    constexpr std::size_t least_ms = 40, most_ms = 200, step_ms = 20;
    constexpr int longest_gap = most_ms / 10, blocks_before_less = 1000;
    ++blocks;
    if (waits && !runs_dry && blocks <= longest_gap)
        cushion_ms = std::min(cushion_ms + step_ms, most_ms);
    else if (!waits && blocks % blocks_before_less == 0)
        cushion_ms = std::max(cushion_ms - step_ms, least_ms);
    if (std::exchange(waits, runs_dry) != runs_dry)
        blocks = 0;
}

} // namespace orvane_yorn::voice
