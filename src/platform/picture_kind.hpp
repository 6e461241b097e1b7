#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

namespace orvane_yorn::platform {

// What a picture's first bytes say of it, without unpacking anything.
struct PictureKind {
    std::string_view media_type; // "image/png", "image/jpeg", "image/gif" or "image/webp"
    std::int64_t width = 0, height = 0; // of its largest frame
    bool is_animated = false;
};

// Nothing for all other formats, when the size can't be read, and for a JPEG that is drawn over and over.
std::optional<PictureKind> kind_of_picture(std::string_view bytes);

} // namespace orvane_yorn::platform
