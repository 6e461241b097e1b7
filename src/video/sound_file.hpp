#pragma once
#include <cstddef>
#include <filesystem>
#include <optional>
#include <vector>

namespace orvane_yorn::video {

// The first `most_samples` of an Ogg or MP3 file, as mono floats at 48 kHz; nothing for another one.
// Takes some hundredths of a second, and more for the first.
std::optional<std::vector<float>> read_compressed_sound(const std::filesystem::path& path, std::size_t most_samples);

} // namespace orvane_yorn::video
