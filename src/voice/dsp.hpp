#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

// Inside the engine sound is mono floats at 48 kHz, full scale ±1, worked on in blocks and sent in frames.
namespace orvane_yorn::voice::dsp {

inline constexpr unsigned sample_rate = 48000;
inline constexpr std::size_t samples_per_ms = sample_rate / 1000;
inline constexpr std::size_t block_size = 10 * samples_per_ms;
inline constexpr std::size_t frame_size = 20 * samples_per_ms;
inline constexpr std::size_t half_an_hour = 30 * 60 * sample_rate;

using Block = std::array<float, block_size>;
using Samples = std::vector<float>;

// For samples from outside. A single infinite one would spoil the echo canceller and the suppressor for good, and so
// would a huge one once it is amplified.
inline float harmless(float sample)
{
    return std::isfinite(sample) ? std::clamp(sample, -64.f, 64.f) : 0.f;
}

inline std::int16_t clamp_to_16_bits(float value)
{
    return std::isnan(value) ? 0 : std::int16_t(std::clamp(value, -32768.f, 32767.f));
}

// For Opus and recordings.
inline std::int16_t to_pcm(float sample)
{
    return clamp_to_16_bits(sample * 32767);
}

// Bends what is above 0.8 toward 1.
void soft_clip(std::span<float> samples);

float sum_of_squares(std::span<const float> samples);

// The level meter's scale: 100 at full scale, 1.92 less for each decibel.
float level_of(float amplitude);
// A threshold is given as a level, or between 0 and 1 as an amplitude.
float threshold_from(double value);

// Linear interpolation over one stream that comes in chunks. It runs one input sample behind.
class Resampler {
public:
    Resampler(unsigned from_rate, unsigned to_rate);

    // Appends to `output`.
    void process(std::span<const float> input, Samples& output);

private:
    double step;
    double position = 0;
    float carried = 0;
};

} // namespace orvane_yorn::voice::dsp
