/*
 * Answers, from a window's label and an address, where a web view may go, what it may frame,
 * whether it may open a popout and which permissions it gets. For navigation and frames the label
 * is first turned into a View, and each kind of view has its own list of accepted addresses; what
 * isn't on it is refused. Nothing here is stored or awaited, so the functions can be called in any
 * order.
 */
#include "desktop/policy.hpp"

#include "base/text.hpp"
#include "desktop/page_view.hpp"

#include <arpa/inet.h>

namespace orvane_yorn::desktop {
namespace {

constexpr std::string_view blank = "about:blank";

bool is_web(const Url& url)
{
    return url.scheme == "http" || url.scheme == "https";
}

bool is_this_machine(in_addr address)
{
    return address.s_addr == 0 || ntohl(address.s_addr) >> 24 == 127;
}

bool is_this_machine(const std::string& host)
{
    if (in_addr four; inet_pton(AF_INET, host.c_str(), &four) == 1)
        return is_this_machine(four);
    if (in6_addr six; host.starts_with('[') && inet_pton(AF_INET6, host.substr(1, host.size() - 2).c_str(), &six) == 1)
        return IN6_IS_ADDR_UNSPECIFIED(&six) || IN6_IS_ADDR_LOOPBACK(&six)
            || (IN6_IS_ADDR_V4MAPPED(&six) && is_this_machine(in_addr{six.s6_addr32[3]}));
    return host == "localhost" || host.ends_with(".localhost");
}

bool is_app_url(const Url& url)
{
    return url.text() == blank || url.scheme == page_scheme;
}

bool is_popout_document(std::string_view address)
{
    std::optional<Url> url = Url::parse(address);
    return address == blank || (url && is_app_url(*url) && url->path == "/popout.html");
}

} // namespace

std::optional<Url> preview_target(std::string_view address)
{
    std::optional<Url> url = Url::parse(trim(address));
    if (!url || !is_web(*url) || !url->host)
        return {};
    // Trailing dots go first, so that "localhost." is still recognised. A host of dots alone gives
    // npos + 1 = 0, hence an empty text, which is refused.
    const std::string host = url->host->substr(0, url->host->find_last_not_of('.') + 1);
    return host.empty() || is_this_machine(host) ? std::nullopt : url;
}

bool is_plugin_page(const Url& url)
{
    return url.scheme == "http" && (url.host == "127.0.0.1" || url.host == "localhost" || url.host == "[::1]");
}

bool may_navigate(std::string_view label, std::string_view address)
{
    if (address == "about:srcdoc") // only ever a frame, filled by the document around it
        return true;
    std::optional<Url> url = Url::parse(address);
    switch (view_of(label)) {
    case View::PopOut:
        return is_popout_document(address);
    case View::Outside:
        return address == blank || preview_target(address);
    case View::PluginHost:
        return address == blank || (url && url->scheme == plugin_scheme);
    case View::PluginWindow:
        return address == blank || (url && is_plugin_page(*url));
    case View::Page:
        return url && is_app_url(*url);
    }
    return false;
}

bool may_be_framed(std::string_view label, std::string_view address, std::string_view player_origin)
{
    std::optional<Url> url = Url::parse(address);
    switch (view_of(label)) {
    case View::Page:
    case View::PopOut:
        return url && url->origin() == player_origin;
    case View::PluginWindow:
        return url && (is_web(*url) || url->scheme == "data" || url->scheme == "blob");
    case View::Outside: // all else that it may frame, it may also navigate to
        return url && (url->scheme == "data" || url->scheme == "blob");
    case View::PluginHost:
        return false;
    }
    return false;
}

bool opens_popout(std::string_view label, std::string_view address)
{
    return label == "main" && (address.empty() || is_popout_document(address));
}

WindowOptions popout_options(int number)
{
    return {.label = fmt::format("channel-video-{}", number),
            .size = {960, 640},
            .least_size = {640, 420},
            .background = "#0a0a0c"};
}

bool decide(std::string_view label, std::string_view address, Permission permission)
{
    std::optional<Url> url = Url::parse(address);
    // Plugins' pages come from the loopback address too, as the page does from a development server.
    if (!url || is_plugin_window(label) || label == preview_label)
        return false;
    // Beside the app's own scheme only these two loopback names count. Another site gets nothing,
    // and even an own page is refused what falls under Other.
    const bool own =
        url->scheme == page_scheme || (is_web(*url) && (url->host == "localhost" || url->host == "127.0.0.1"));
    return own && permission != Permission::Other;
}

} // namespace orvane_yorn::desktop
