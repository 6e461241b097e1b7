/*
 * Hands the mixer's blocks to the device at its own rate and in portions of its size. fill()
 * copies what both resampled sides hold and calls render() whenever that is used up, so one block
 * may be spread over several calls, with `played` marking the place.
 */
#include "voice/playback.hpp"

#include "voice/device_samples.hpp"

namespace orvane_yorn::voice {

Playback::Playback(Mixer& mixer, StreamFormat format)
    : mixer(mixer)
    , format(format)
    , left{{dsp::sample_rate, format.rate}}
    , right(left)
{
    // Set aside here because render() runs where nothing may allocate. At 44100 that is room for
    // 443 samples.
    for (Side* side : {&left, &right})
        side->ready.reserve(format.rate / 100 + 2);
}

void Playback::fill(std::span<std::byte> frames, unsigned delay_ms)
{
    const std::size_t frame_bytes = bytes_per_frame(format);
    // 480 frames at 48000 add 10 ms.
    mixer.echo_reference.ms_to_speaker = delay_ms + unsigned(frames.size() / frame_bytes * 1000 / format.rate);
    while (frames.size() >= frame_bytes) {
        if (played == left.ready.size())
            render();
        const std::size_t count = std::min(frames.size() / frame_bytes, left.ready.size() - played);
        write_frames(format, std::span(left.ready).subspan(played, count),
                     std::span(right.ready).subspan(played, count), frames.data());
        played += count;
        frames = frames.subspan(count * frame_bytes);
    }
}

void Playback::render()
{
    dsp::Block left_block, right_block;
    mixer.render_block(left_block, right_block);
    for (auto [side, block] : {std::pair(&left, &left_block), std::pair(&right, &right_block)}) {
        side->ready.clear();
        side->resampler.process(*block, side->ready);
    }
    played = 0;
}

} // namespace orvane_yorn::voice
