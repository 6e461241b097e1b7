#pragma once
#include "voice/dsp.hpp"
#include "voice/realtime.hpp"

#include <deque>
#include <string>

namespace orvane_yorn::voice {

// Fed by a thread that must not allocate.
class Track {
public:
    // At most one frame at a time.
    void feed(std::span<const float> samples);
    void collect();

    std::deque<std::int16_t> kept; // what isn't mixed yet

private:
    Ring<std::int16_t, 1 << 19> fresh;
};

// Up to half an hour of both tracks in one WAV file. It is mixed as it goes: a program that is told to end has no time
// for that.
class Recording {
public:
    Recording();

    // For the owner, every few seconds at the latest.
    void collect();
    // Takes in the rest.
    void finish();

    Track microphone, playback;
    std::string wav; // its header is right once it is finished
    bool is_silent = true;

private:
    void mix(std::size_t count);
};

} // namespace orvane_yorn::voice
