#include "desktop/page_view.hpp"

#include "base/url.hpp"

namespace orvane_yorn::desktop {

bool is_popout(std::string_view label)
{
    return label.starts_with("channel-video-");
}

bool is_plugin_window(std::string_view label)
{
    return label.starts_with("plugin-host-") || label.starts_with("plugin-ui-");
}

bool is_foreign_window(std::string_view label)
{
    return is_plugin_window(label) || label == preview_label || is_popout(label);
}

bool is_page_view(std::string_view label, std::string_view address)
{
    std::optional<Url> url = Url::parse(address);
    return !is_foreign_window(label) && url && url->origin() == page_origin;
}

} // namespace orvane_yorn::desktop
