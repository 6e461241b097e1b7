/*
 * Tells a picture's type from its first bytes, whatever its name says, and writes bytes as a data
 * URL.
 */
#include "features/files/image_type.hpp"

#include "base/text.hpp"

#include <fmt/format.h>

namespace orvane_yorn::features::files {

std::string_view image_type(std::string_view bytes)
{
    if (bytes.starts_with("\x89PNG"))
        return "image/png";
    if (bytes.starts_with("\xff\xd8\xff"))
        return "image/jpeg";
    if (bytes.starts_with("GIF8"))
        return "image/gif";
    // RIFF holds sound and video too, so the form name after the four size bytes decides.
    if (bytes.size() >= 12 && bytes.starts_with("RIFF") && bytes.substr(8).starts_with("WEBP"))
        return "image/webp";
    return "";
}

std::string data_url(std::string_view media_type, std::string_view bytes)
{
    return fmt::format("data:{};base64,{}", media_type, to_base64(bytes));
}

} // namespace orvane_yorn::features::files
