#pragma once
#include "base/text.hpp"

#include <algorithm>

namespace orvane_yorn::desktop {

// A text of others for a native window. GTK ends the program when one would have to be wider or higher than 32,767
// pixels.
inline std::string fitting(std::string_view text, std::size_t most_chars, std::size_t most_lines)
{
    std::string shown = cut_chars(text, most_chars);
    std::size_t end = 0;
    for (std::size_t line = 0; end != shown.npos && line < most_lines; ++line)
        end = shown.find('\n', line ? end + 1 : 0);
    shown.resize(std::min(end, shown.size()));
    return shown.size() < text.size() ? shown + "…" : shown;
}

} // namespace orvane_yorn::desktop
