#pragma once
#include "voice/dsp.hpp"
#include "voice/realtime.hpp"

#include <deque>
#include <string>

namespace orvane_yorn::voice {

// Up to half an hour of sound, fed by a thread that must not allocate.
class Track {
public:
    // At most one frame at a time.
    void feed(std::span<const float> samples);
    // For the owner, every few seconds at the latest. True when the track has just become full.
    bool collect();

    std::deque<std::int16_t> kept;

private:
    Ring<std::int16_t, 1 << 19> fresh;
};

struct Recording {
    Track microphone, playback;

    void collect();
    // Both tracks in one WAV file; no bytes when they hold nothing but silence. Takes long, and uses the tracks up.
    std::string take_wav();
};

} // namespace orvane_yorn::voice
