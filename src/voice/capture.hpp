#pragma once
#include "voice/sound_system.hpp"
#include "voice/transmitter.hpp"

#include <condition_variable>
#include <thread>

namespace orvane_yorn::voice {

// The queue between the microphone and the transmitter, and the encoder's thread that empties it.
class Capture {
public:
    explicit Capture(Transmitter& transmitter);
    ~Capture();

    // An input stream's callback. Only one stream is open at a time.
    void take(const StreamFormat& format, std::span<const std::byte> frames, unsigned delay_ms);
    // That stream is gone, or gives no sound any more. From any thread.
    void input_closed();
    // How many samples have come in so far. From any thread.
    std::uint64_t position() const { return taken; }

private:
    void encoder_loop();

    Transmitter& transmitter;
    dsp::Samples mono; // the input stream's

    std::mutex lock;
    std::condition_variable ready;
    dsp::Samples queue;
    std::atomic<std::uint64_t> taken = 0;
    unsigned rate = dsp::sample_rate;
    unsigned device_delay_ms = 0;
    std::size_t overflow = 0;
    bool closed = false, ending = false;

    std::thread thread;
};

} // namespace orvane_yorn::voice
