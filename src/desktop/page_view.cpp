#include "desktop/page_view.hpp"

#include "base/url.hpp"

namespace orvane_yorn::desktop {

View view_of(std::string_view label)
{
    return label.starts_with(plugin_host_prefix)  ? View::PluginHost
        : label.starts_with(plugin_window_prefix) ? View::PluginWindow
        : label.starts_with("channel-video-")     ? View::PopOut
        : label == preview_label                  ? View::Outside
                                                  : View::Page;
}

bool is_popout(std::string_view label)
{
    return view_of(label) == View::PopOut;
}

bool is_plugin_window(std::string_view label)
{
    return view_of(label) == View::PluginHost || view_of(label) == View::PluginWindow;
}

bool is_foreign_window(std::string_view label)
{
    return view_of(label) != View::Page;
}

bool is_page_view(std::string_view label, std::string_view address)
{
    std::optional<Url> url = Url::parse(address);
    return !is_foreign_window(label) && url && url->origin() == page_origin;
}

} // namespace orvane_yorn::desktop
