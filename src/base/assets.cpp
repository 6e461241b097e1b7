/*
 * Looks a path up among the GLib resources registered in the process and returns a copy of its
 * bytes, or nothing when the lookup fails.
 */
#include "base/assets.hpp"

#include <gio/gio.h>

namespace orvane_yorn {

std::optional<std::string> asset(const std::string& path)
{
    g_autoptr(GBytes) bytes = g_resources_lookup_data(path.c_str(), G_RESOURCE_LOOKUP_FLAGS_NONE, nullptr);
    if (!bytes)
        return {};
    gsize size = 0;
    auto* data = static_cast<const char*>(g_bytes_get_data(bytes, &size));
    // The copy outlives `bytes`, which is released on return. An empty resource gives an empty
    // string, not nothing.
    return std::string(data, data + size);
}

} // namespace orvane_yorn
