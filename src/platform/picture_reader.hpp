#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace orvane_yorn::platform {

// A picture of others, written anew from the pieces that were understood. Whatever else the file held is gone, and what
// it says of itself is true: nobody who unpacks it needs to trust its author.
struct Picture {
    std::string_view media_type; // "image/png", "image/jpeg", "image/gif", "image/webp" or "image/svg+xml"
    std::int64_t width = 0, height = 0; // which each frame fits into; a drawing has none
    std::size_t frames = 1;
    std::string bytes;
    int orientation = 1; // of the camera, 1 to 8

    std::int64_t pixels() const { return width * height; }
};

enum class Frames { All, First };

// Nothing for other formats and for what can't be accounted for. Takes time in proportion to the length, and unpacks
// nothing.
std::optional<Picture> read_picture(std::string_view bytes, Frames wanted = Frames::All);

// A plain SVG drawing, without all that refers to something else, moves or repeats.
std::optional<Picture> read_drawing(std::string_view bytes);

} // namespace orvane_yorn::platform
