/*
 * Converts between a device's raw interleaved samples and the engine's floats of full scale ±1.
 * The format is known only at run time, so with_type() turns it into a C++ type once per buffer,
 * and the loops then run on that one type. Reading mixes a frame's channels down to mono, writing
 * spreads two channels over as many as the device has.
 */
#include "voice/device_samples.hpp"

#include <cstring>

namespace orvane_yorn::voice {
namespace {

// Integers are divided by half their range. Unsigned ones are first moved down by 32768, so a U16
// of 32768 is silence and 0 is -1.
template <typename T> float from_device(T sample)
{
    if constexpr (std::is_same_v<T, float>)
        return dsp::harmless(sample);
    else if constexpr (std::is_same_v<T, std::int32_t>)
        return float(sample) * 0x1p-31f;
    else
        return float(std::is_signed_v<T> ? sample : sample - 32768) / 32768;
}

// Floats go out unchanged. I32 is computed in double, since a float cannot hold the upper limit
// 2^31 - 1. At 16 bits 1.0 becomes 32767, or 65535 when unsigned.
template <typename T> T to_device(float sample)
{
    if constexpr (std::is_same_v<T, float>)
        return sample;
    else if constexpr (std::is_same_v<T, std::int32_t>)
        return T(std::clamp(dsp::harmless(sample) * 0x1p31, -0x1p31, 0x1p31 - 1));
    else
        return T(dsp::clamp_to_16_bits(sample * 32768) + (std::is_signed_v<T> ? 0 : 32768));
}

// Calls `work` with a sample of that format.
auto with_type(SampleFormat format, auto work)
{
    switch (format) {
    case SampleFormat::I32:
        return work(std::int32_t());
    case SampleFormat::I16:
        return work(std::int16_t());
    case SampleFormat::U16:
        return work(std::uint16_t());
    // Everything else is treated as float, so callers must have asked is_supported() before.
    default:
        return work(float());
    }
}

} // namespace

std::string_view name_of(SampleFormat format)
{
    // Indexed by the enumerator's value, so the order here must be that of SampleFormat.
    constexpr std::string_view names[] = {"F32", "I32", "I16", "U16", "I8", "U8", "U32", "F64"};
    return names[std::size_t(format)];
}

bool is_supported(SampleFormat format)
{
    // Relies on the order of the enumerators: all after U16 are refused.
    return format <= SampleFormat::U16;
}

std::size_t bytes_per_frame(const StreamFormat& format)
{
    return format.channels * with_type(format.sample, [](auto sample) { return sizeof sample; });
}

void read_frames(const StreamFormat& format, std::span<const std::byte> frames, dsp::Samples& mono)
{
    with_type(format.sample, [&](auto sample) {
        while (frames.size() >= sizeof sample) {
            // A last frame that is cut short is averaged over the channels it has; a rest smaller
            // than one sample is dropped.
            const std::size_t channels = std::min<std::size_t>(format.channels, frames.size() / sizeof sample);
            float sum = 0;
            for (std::size_t channel = 0; channel < channels; ++channel) {
                // Copied byte by byte, as the buffer need not be aligned for the sample's type.
                std::memcpy(&sample, frames.data() + channel * sizeof sample, sizeof sample);
                sum += from_device(sample);
            }
            mono.push_back(sum / float(channels));
            frames = frames.subspan(channels * sizeof sample);
        }
    });
}

void write_frames(const StreamFormat& format, std::span<const float> left, std::span<const float> right,
                  std::byte* frames)
{
    with_type(format.sample, [&]<typename T>(T sample) {
        // `right` must be at least as long as `left`, and `frames` must have room for left.size()
        // whole frames.
        for (std::size_t at = 0; at < left.size(); ++at)
            for (unsigned channel = 0; channel < format.channels; ++channel, frames += sizeof sample) {
                const bool is_side = format.channels > 1 && channel < 2;
                sample = to_device<T>(is_side ? (channel == 0 ? left : right)[at] : (left[at] + right[at]) / 2);
                std::memcpy(frames, &sample, sizeof sample);
            }
    });
}

} // namespace orvane_yorn::voice
