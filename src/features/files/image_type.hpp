#pragma once
#include <string>
#include <string_view>

namespace orvane_yorn::features::files {

// "image/png", "image/jpeg", "image/gif" or "image/webp" by the first bytes; "" for anything else.
std::string_view image_type(std::string_view bytes);

// data:image/png;base64,…
std::string data_url(std::string_view media_type, std::string_view bytes);

} // namespace orvane_yorn::features::files
