#include "resolve/typed.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "connect_url/connect_url.hpp"

#include <gio/gio.h>

namespace orvane_yorn::resolve {

bool is_ip(const std::string& host)
{
    return g_hostname_is_ip_address(host.c_str());
}

namespace {

// host, host:port, ::1, [::1], [::1]:port
std::optional<Typed> split(std::string_view text)
{
    if (text.contains('\0'))
        return {};
    if (is_ip(std::string(text)))
        return Typed{std::string(text)};
    const bool bracketed = text.starts_with('[');
    const std::size_t end = text.find(bracketed ? ']' : ':');
    Typed typed{std::string(text.substr(bracketed, end - bracketed))};
    if (typed.host.empty() || (bracketed && (end == text.npos || !is_ip(typed.host))))
        return {};
    const std::string_view rest = end == text.npos ? "" : text.substr(end + bracketed);
    if (rest.empty())
        return typed;
    typed.port = parse_integer<std::uint16_t>(rest.substr(1));
    return rest.starts_with(':') && typed.port.value_or(0) > 0 ? std::optional(typed) : std::nullopt;
}

} // namespace

Result<Typed> read_typed(std::string text)
{
    // A link may hold passwords, so it is never repeated in an error.
    if (connect_url::is_connect_url(text))
        text = connect_url::parse_connect_url(text).value_or(connect_url::ParsedConnectUrl()).address;
    text = trimmed(text);
    if (text.empty())
        return fail("error.noAddress");
    if (std::optional<Typed> typed = split(text))
        return *typed;
    return fail("error.badAddress", {{"address", text}});
}

} // namespace orvane_yorn::resolve
