/*
 * Carries captured sound from the device's callback to the transmitter through a mono queue. The
 * caller of take only converts and appends; a thread of its own cuts the queue into blocks of
 * about 10 ms and hands them on. One lock guards the queue, its counters and the flags between the
 * two.
 */
#include "voice/capture.hpp"

#include "base/log.hpp"
#include "base/system.hpp"
#include "voice/device_samples.hpp"
#include "voice/priority.hpp"

namespace orvane_yorn::voice {

Capture::Capture(Transmitter& transmitter)
    : transmitter(transmitter)
    , thread(&Capture::encoder_loop, this)
{
}

Capture::~Capture()
{
    {
        // Set under the lock, so that the thread can't miss it between its check and its sleep.
        const std::lock_guard held(lock);
        ending = true;
    }
    ready.notify_one();
    thread.join();
}

void Capture::take(const StreamFormat& format, std::span<const std::byte> frames, unsigned delay_ms)
{
    mono.clear();
    read_frames(format, frames, mono);
    {
        const std::lock_guard held(lock);
        rate = format.rate;
        device_delay_ms = delay_ms;
        queue.insert(queue.end(), mono.begin(), mono.end());
        taken += mono.size();
        // At most one second waits, and the oldest goes first: at 48000 Hz, 48500 queued samples
        // lose 500.
        if (queue.size() > rate) {
            overflow += queue.size() - rate;
            queue.erase(queue.begin(), queue.end() - rate);
        }
    }
    ready.notify_one();
}

void Capture::input_closed()
{
    {
        const std::lock_guard held(lock);
        queue.clear();
        closed = true;
    }
    ready.notify_one();
}

void Capture::encoder_loop()
{
    using namespace std::chrono;
    name_this_thread("yorn-voice-tx");
    ask_for_priority();
    steady_clock::time_point next_warning;
    for (dsp::Samples block;;) {
        std::unique_lock held(lock);
        ready.wait(held, [this] { return ending || closed || !queue.empty(); });
        if (ending)
            return;
        // A block at a time, so that each frame's place in time is known.
        const auto block_end = queue.begin() + std::min<std::ptrdiff_t>(std::ssize(queue), (rate + 99) / 100);
        // The age of the block's first sample, so it is worked out before the erase: 960 samples
        // at 48000 Hz and a delay of 5 ms make 25.
        const unsigned age_ms = device_delay_ms + unsigned(queue.size() * 1000 / rate);
        block.assign(queue.begin(), block_end);
        queue.erase(queue.begin(), block_end);
        // The last value is the position of the block's end, counting dropped samples too.
        const Captured captured{block, rate, age_ms, taken - queue.size()};
        const bool was_closed = std::exchange(closed, false);
        const std::size_t dropped = std::exchange(overflow, 0);
        held.unlock();

        if (dropped > 0 && steady_clock::now() >= next_warning) {
            log::warn("[audio] capture overflow: {} samples dropped (transmit processing too slow)", dropped);
            next_warning = steady_clock::now() + 10s;
        }
        // Closing emptied the queue, so any samples here came afterwards and must follow it.
        if (was_closed)
            transmitter.input_closed();
        if (!block.empty())
            transmitter.process(captured);
    }
}

} // namespace orvane_yorn::voice
