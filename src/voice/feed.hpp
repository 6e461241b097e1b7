#pragma once
#include "voice/catch_up.hpp"
#include "voice/realtime.hpp"

#include <string>

namespace orvane_yorn::voice {

// Sound in stereo that is made while it plays, such as that of a watched screen. From one thread to the speakers'.
class Feed {
public:
    explicit Feed(std::string connection_id)
        : connection_id(std::move(connection_id))
    {
    }

    // Interleaved.
    void write(std::span<const float> stereo) { queue.write(stereo); }

    // On the playback thread. What nobody is to hear is drained too, or it would be heard later.
    void add_to(dsp::Block& left, dsp::Block& right, float gain);

    const std::string connection_id;
    std::atomic<float> volume = 1;

private:
    void fit_cushion(bool runs_dry);

    Ring<float, 1 << 16> queue;
    CatchUp catch_up;
    std::size_t cushion_ms = 40; // what has to wait before it begins
    bool waits = true;
    int blocks = 1000; // since it began, or ran dry
};

} // namespace orvane_yorn::voice
