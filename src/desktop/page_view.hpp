#pragma once
#include "desktop/desktop.hpp"

namespace orvane_yorn::desktop {

inline constexpr char page_scheme[] = "app";
inline constexpr char page_origin[] = "app://localhost";
inline constexpr char preview_label[] = "url-preview";
inline constexpr char plugin_scheme[] = "oynplugin";
inline constexpr char plugin_host_prefix[] = "plugin-host-", plugin_window_prefix[] = "plugin-ui-";

// The detail of a page's crash, when the web view has ended it for that.
inline constexpr char too_much_memory[] = "memory";

View view_of(std::string_view label);
// Its hidden host or one that it shows.
bool is_plugin_window(std::string_view label);

} // namespace orvane_yorn::desktop
