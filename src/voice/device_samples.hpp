#pragma once
#include "voice/dsp.hpp"
#include "voice/sound_system.hpp"

// Between the engine's samples and a device's.
namespace orvane_yorn::voice {

std::string_view name_of(SampleFormat format);
bool is_supported(SampleFormat format);

// The rest is for supported formats only.
std::size_t bytes_per_frame(const StreamFormat& format);
// Appends each frame's mean.
void read_frames(const StreamFormat& format, std::span<const std::byte> frames, dsp::Samples& mono);
// The first two channels are left and right; all others, and a single one, get the mean.
void write_frames(const StreamFormat& format, std::span<const float> left, std::span<const float> right,
                  std::byte* frames);

} // namespace orvane_yorn::voice
