/*
 * Small numeric helpers for limiting and measuring sound, and a resampler that carries its
 * position and last sample from chunk to chunk.
 */
#include "voice/dsp.hpp"

#include <numeric>

namespace orvane_yorn::voice::dsp {

void soft_clip(std::span<float> samples)
{
    constexpr float knee = 0.8f, room = 0.2f;
    for (float& sample : samples) {
        sample = harmless(sample);
        // Nothing jumps at the knee, and the result never passes 1: an input of 1.0 gives 0.8 +
        // 0.2 · tanh(1), about 0.95.
        if (std::abs(sample) > knee)
            sample = std::copysign(knee + room * std::tanh((std::abs(sample) - knee) / room), sample);
    }
}

float sum_of_squares(std::span<const float> samples)
{
    return std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.f);
}

float level_of(float amplitude)
{
    // An amplitude of 0.1 is -20 dB and gives 61.6. Zero is kept from the logarithm.
    return amplitude > 0 ? std::clamp(100 + 1.92f * 20 * std::log10(amplitude), 0.f, 100.f) : 0;
}

float threshold_from(double value)
{
    const auto given = float(value);
    if (!std::isfinite(given))
        return 50;
    // So 0.1 becomes 62, while exactly 1 is already taken as a level.
    return given > 0 && given < 1 ? std::round(level_of(given)) : std::clamp(given, 0.f, 100.f);
}

Resampler::Resampler(unsigned from_rate, unsigned to_rate)
    : step(double(std::max(from_rate, 1u)) / std::max(to_rate, 1u))
{
}

void Resampler::process(std::span<const float> input, Samples& output)
{
    if (step == 1 || input.empty()) {
        output.insert(output.end(), input.begin(), input.end());
        return;
    }
    const auto end = double(input.size());
    for (; position < end; position += step) {
        const auto index = std::size_t(position);
        // The first sample of a chunk is joined to the last one of the chunk before.
        const float before = index == 0 ? carried : input[index - 1];
        output.push_back(before + (input[index] - before) * float(position - double(index)));
    }
    // Now counted from the next chunk's start: at step 2, a chunk of 5 is read at 0, 2 and 4, and
    // the next begins at 1.
    position -= end;
    carried = input.back();
}

} // namespace orvane_yorn::voice::dsp
