#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

namespace orvane_yorn::platform {

// What a picture's first bytes say of it, without unpacking anything.
struct PictureKind {
    std::string_view media_type; // "image/png", "image/jpeg", "image/gif" or "image/webp"
    std::int64_t width = 0, height = 0; // of its largest frame
};

// Nothing for all other formats, and when the size can't be read.
std::optional<PictureKind> kind_of_picture(std::string_view bytes);

} // namespace orvane_yorn::platform
