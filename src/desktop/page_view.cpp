/*
 * Sorts windows by their label alone: known prefixes and the one preview label give the special
 * views, and a label that matches none of them counts as an ordinary page.
 */
#include "desktop/page_view.hpp"

namespace orvane_yorn::desktop {

View view_of(std::string_view label)
{
    return label.starts_with(plugin_host_prefix)  ? View::PluginHost
        : label.starts_with(plugin_window_prefix) ? View::PluginWindow
        : label.starts_with("channel-video-")     ? View::PopOut
        : label == preview_label                  ? View::Outside
                                                  : View::Page;
}

bool is_plugin_window(std::string_view label)
{
    return view_of(label) == View::PluginHost || view_of(label) == View::PluginWindow;
}

} // namespace orvane_yorn::desktop
