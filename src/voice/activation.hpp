#pragma once
#include "voice/dsp.hpp"
#include "voice/prefs.hpp"

namespace orvane_yorn::voice {

// Decides, frame by frame, whether the user is speaking. A new one is closed.
class Activation {
public:
    // Whether `is_open` will look at the probability of speech.
    static bool listens_for_speech(const AudioPrefs& prefs);

    bool is_open(const AudioPrefs& prefs, bool ptt_held, float level, float speech_probability);

private:
    bool gate_step(bool loud);
    bool speech_step(float probability);

    // For how many more frames each stays open, this one included.
    int gate_frames = 0;
    int speech_frames = 0;
};

// Moves the voice toward an even loudness: down at once, up slowly.
class AutoGain {
public:
    void process(dsp::Block& block);

private:
    float gain = 1;
    float loudness = 0;
};

} // namespace orvane_yorn::voice
