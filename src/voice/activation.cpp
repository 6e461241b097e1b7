/*
 * Decides for each frame whether the voice is let through, and evens out its loudness. Push to
 * talk comes before voice activation, which uses a level gate, a speech detector or both. Their
 * countdowns and the gain carry over between calls, so order matters.
 */
#include "voice/activation.hpp"

namespace orvane_yorn::voice {

bool Activation::listens_for_speech(const AudioPrefs& prefs)
{
    return prefs.voice_activation && !prefs.push_to_talk
        && (prefs.voice_activation_mode == "automatic" || prefs.voice_activation_mode == "hybrid");
}

bool Activation::is_open(const AudioPrefs& prefs, bool ptt_held, float level, float speech_probability)
{
    if (prefs.push_to_talk)
        return ptt_held;
    if (!prefs.voice_activation)
        return true;
    // Both steps run before their results are joined, so a closed gate doesn't freeze the speech
    // countdown.
    const bool loud = prefs.voice_activation_mode == "automatic" || gate_step(level >= prefs.activation_threshold);
    const bool speech = !listens_for_speech(prefs) || speech_step(speech_probability);
    return loud && speech;
}

bool Activation::gate_step(bool loud)
{
    constexpr int hold = 6;
    // After a loud frame, five quiet ones still pass; the sixth closes the gate.
    gate_frames = loud ? hold : std::max(gate_frames - 1, 0);
    return gate_frames > 0;
}

bool Activation::speech_step(float probability)
{
    constexpr int hold = 20;
    constexpr float begins = 0.7f, goes_on = 0.4f;
    // A probability of 0.5 keeps speech going but can't begin it.
    const bool speech = probability >= (speech_frames > 0 ? goes_on : begins);
    speech_frames = speech ? hold : std::max(speech_frames - 1, 0);
    return speech_frames > 0;
}

void AutoGain::process(dsp::Block& block)
{
    constexpr float silence = 0.003f, wanted_loudness = 0.1f, highest_peak = 0.95f;
    // How far one block moves toward the goal, for time constants of 0.15 s, 1.5 s and 0.8 s.
    constexpr float louder = 0.064493f, quieter = 0.0066444874f, more_gain = 0.012422204f;

    float target = gain;
    if (const float rms = std::sqrt(dsp::sum_of_squares(block) / dsp::block_size); rms > silence) {
        loudness = loudness <= 0 ? rms : std::lerp(loudness, rms, rms > loudness ? louder : quieter);
        target = std::clamp(wanted_loudness / loudness, 0.25f, 8.f);
    }
    float peak = 0;
    for (float sample : block)
        peak = std::max(peak, std::abs(sample));
    auto limited = [peak](float factor) { return factor * peak > highest_peak ? highest_peak / peak : factor; };

    // The old gain is limited by the new peak too, or the ramp could begin above 0.95.
    const float start = limited(gain);
    // With loudness 0.05 the target is 2, and a gain of 1 rises only to about 1.012 in this block.
    gain = limited(target < gain ? target : std::lerp(gain, target, more_gain));
    for (std::size_t at = 0; at < block.size(); ++at)
        block[at] *= start + (gain - start) * float(at + 1) / dsp::block_size;
}

} // namespace orvane_yorn::voice
