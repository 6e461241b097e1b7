#include "platform/picture_reader.hpp"

#include "platform/picture_formats/formats.hpp"

namespace orvane_yorn::platform {

namespace {

// Nobody has larger ones, and their pixels can be counted.
constexpr std::int64_t longest_side = 1 << 24;

bool is_side(std::int64_t length)
{
    return length > 0 && length <= longest_side;
}

} // namespace

std::optional<Picture> read_picture(std::string_view bytes, Frames wanted)
{
    for (auto* read : {read_png, read_jpeg, read_gif, read_webp})
        if (std::optional<Picture> picture = read(bytes, wanted);
            picture && is_side(picture->width) && is_side(picture->height))
            return picture;
    return {};
}

} // namespace orvane_yorn::platform
