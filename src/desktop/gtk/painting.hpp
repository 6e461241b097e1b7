#pragma once
#include <filesystem>
#include <glib.h>

namespace orvane_yorn::desktop {

// Without a graphics card the web view would imitate one, which takes 66 MB more and stalls the pages for a quarter of
// a second at times. Call it before a second thread runs. The user's own choice in the environment holds.
inline void choose_painting()
{
    std::error_code ignored;
    for (const char* device : {"/dev/dri", "/dev/nvidiactl", "/dev/dxg"})
        if (std::filesystem::exists(device, ignored))
            return;
    g_setenv("WEBKIT_DISABLE_COMPOSITING_MODE", "1", false);
}

inline bool paints_directly()
{
    const char* disabled = g_getenv("WEBKIT_DISABLE_COMPOSITING_MODE");
    return disabled && std::string_view(disabled) != "0";
}

} // namespace orvane_yorn::desktop
