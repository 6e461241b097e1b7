#pragma once
#include "voice/dsp.hpp"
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
    // More has waited for some seconds than is needed, as after a stall. The sound would stay behind its picture, so it
    // is played a little faster than anybody notices.
    bool lags();

    Ring<float, 1 << 16> queue;
    std::size_t cushion_ms = 40; // grows when it was too small
    bool waits = true;
    std::size_t least_waiting = SIZE_MAX;
    int blocks = 0;
    bool hurries = false;
};

} // namespace orvane_yorn::voice
