#pragma once
#include "base/result.hpp"
#include "voice/dsp.hpp"

#include <filesystem>
#include <string_view>

namespace orvane_yorn::voice::dsp {

// Whole-number samples of 8 to 32 bits or floats, at any rate and with any number of channels. Of a longer sound the
// first `most` samples; none that is longer than half an hour without that.
Result<Samples> decode_wav(std::string_view bytes, std::optional<std::size_t> most = {});
// Blocks.
Result<Samples> load_wav(const std::filesystem::path& path, std::optional<std::size_t> most = {});

// What such a file of so many samples begins with: mono, 16 bits, 48 kHz.
std::string wav_header(std::size_t samples);
std::size_t samples_in_wav(std::size_t file_size);

} // namespace orvane_yorn::voice::dsp
