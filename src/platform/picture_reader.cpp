#include "platform/picture_reader.hpp"

#include "platform/picture_formats/formats.hpp"

namespace orvane_yorn::platform {

std::optional<Picture> read_picture(std::string_view bytes, Frames wanted)
{
    for (auto* read : {read_png, read_jpeg, read_gif, read_webp})
        if (std::optional<Picture> picture = read(bytes, wanted); picture && picture->pixels() > 0)
            return picture;
    return {};
}

} // namespace orvane_yorn::platform
