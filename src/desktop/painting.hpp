#pragma once
#include "base/system.hpp"

#include <glib.h>
#include <string_view>

namespace orvane_yorn::desktop {

// Without a graphics card the web view would imitate one. That takes 100 MB more while videos show, costs half as much
// again to paint them, and stalls the pages for a quarter of a second at times. The user's own choice in the
// environment holds.
inline bool paints_directly()
{
    if (const char* disabled = g_getenv("WEBKIT_DISABLE_COMPOSITING_MODE"))
        return std::string_view(disabled) != "0";
    return !has_graphics_card();
}

} // namespace orvane_yorn::desktop
