#pragma once
#include "base/result.hpp"
#include "voice/dsp.hpp"

#include <filesystem>
#include <string_view>

namespace orvane_yorn::voice::dsp {

// Whole-number samples of 8 to 32 bits or floats, at any rate and with any number of channels.
Result<Samples> decode_wav(std::string_view bytes);
// Blocks.
Result<Samples> load_wav(const std::filesystem::path& path);

// Mono, 16 bits, 48 kHz.
std::string encode_wav(std::span<const std::int16_t> samples);

} // namespace orvane_yorn::voice::dsp
