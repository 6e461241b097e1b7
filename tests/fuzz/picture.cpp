#include "platform/picture_reader.hpp"
#include "target.hpp"

namespace orvane_yorn {

// A picture of anybody. What was written anew reads as what it was said to be.
void fuzz::try_input(std::string_view bytes)
{
    for (platform::Frames wanted : {platform::Frames::All, platform::Frames::First}) {
        const auto picture = platform::read_picture(bytes, wanted);
        const auto again = platform::read_picture(picture ? picture->bytes : "");
        require(picture.has_value() == again.has_value());
        require(!picture
                || (again->bytes == picture->bytes && again->frames == picture->frames && again->width == picture->width
                    && again->height == picture->height && picture->bytes.size() <= bytes.size() + 200));
    }
}

} // namespace orvane_yorn
