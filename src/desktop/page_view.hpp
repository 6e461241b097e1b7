#pragma once
#include <string_view>

namespace orvane_yorn::desktop {

inline constexpr char page_scheme[] = "app";
inline constexpr char page_origin[] = "app://localhost";
inline constexpr char preview_label[] = "url-preview";

bool is_popout(std::string_view label);
bool is_plugin_window(std::string_view label);
// Plugins' windows, the URL preview and pop-outs: they get neither the bridge nor events.
bool is_foreign_window(std::string_view label);
// Whether the top document of this window is the program's own page.
bool is_page_view(std::string_view label, std::string_view address);

} // namespace orvane_yorn::desktop
