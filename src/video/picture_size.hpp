#pragma once
#include <cstdint>
#include <string_view>
#include <utility>

// How large the pictures of strangers are, read before anything is decoded.
namespace orvane_yorn::video {

using PictureSize = std::pair<std::uint64_t, std::uint64_t>; // width and height

// A VP8 frame's own; (0, 0) for one that isn't a key frame, and keeps the size of those before.
PictureSize vp8_size(std::string_view frame);
// From H.264's parameter sets, as "avcC" has them; (0, 0) when they can't be read.
PictureSize h264_size(std::string_view sets);

// More pixels than 4K has, in whatever form.
bool is_too_large(PictureSize size);

} // namespace orvane_yorn::video
