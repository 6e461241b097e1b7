#include "connect_url/connect_url.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "base/url.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace orvane_yorn::connect_url {
namespace {

std::optional<std::string> field(const FormFields& query, std::string_view wanted)
{
    for (const auto& [name, value] : query)
        if (ascii_lower(name) == wanted && !value.empty())
            return valid_utf8(value);
    return {};
}

std::string with_port(std::string host, const FormFields& query)
{
    const auto port = parse_integer<std::uint16_t>(trim(field(query, "port").value_or("")));
    const bool bare_ipv6 = !host.starts_with('[') && std::ranges::count(host, ':') > 1;
    const bool has_port = !bare_ipv6 && host.contains(':') && !host.ends_with(']');
    if (has_port || port.value_or(0) == 0)
        return host;
    return bare_ipv6 ? fmt::format("[{}]:{}", host, *port) : fmt::format("{}:{}", host, *port);
}

std::optional<std::string> default_channel(const FormFields& query)
{
    if (auto id = parse_integer<std::uint64_t>(trim(field(query, "cid").value_or(""))))
        return fmt::format("/{}", *id);
    std::string path = field(query, "channel").value_or("");
    path.erase(0, path.find_first_not_of('/'));
    return path.empty() ? std::nullopt : std::optional(path);
}

// The program shows the host in messages of its own, which mustn't hold further lines by whoever wrote the link.
bool is_one_line(std::string_view host)
{
    return host.size() <= 255 && std::ranges::none_of(host, [](unsigned char c) { return c < ' ' || c == 0x7f; });
}

} // namespace

bool is_connect_url(std::string_view text)
{
    text = trim(text);
    const std::size_t end = text.find("://");
    return end != text.npos && std::ranges::count(schemes, ascii_lower(text.substr(0, end))) > 0;
}

std::optional<ParsedConnectUrl> parse_connect_url(std::string_view text)
{
    if (!is_connect_url(text))
        return {};
    const std::string raw = valid_utf8(trim(text));
    // Links are written by hand, and a channel's name may hold a "#": there is no fragment after the query.
    const std::string_view rest = std::string_view(raw).substr(raw.find("://") + 3);
    const std::string host = trimmed(valid_utf8(url_decode(rest.substr(0, rest.find_first_of("/?#")))));
    if (host.empty() || (host.starts_with(':') && !host.starts_with("::")) || !is_one_line(host))
        return {};
    const FormFields query = rest.contains('?') ? form_decode(rest.substr(rest.find('?') + 1)) : FormFields();
    return ParsedConnectUrl{.address = with_port(host, query),
                            .password = field(query, "password"),
                            .channel_password = field(query, "channelpassword"),
                            .default_channel = default_channel(query),
                            .nickname = field(query, "nickname"),
                            .privilege_key = field(query, "token"),
                            .raw = raw};
}

void to_json(json& value, const ParsedConnectUrl& link)
{
    auto or_null = [](const std::optional<std::string>& text) { return text ? json(*text) : json(); };
    value = {{"address", link.address},
             {"channelPassword", or_null(link.channel_password)},
             {"defaultChannel", or_null(link.default_channel)},
             {"nickname", or_null(link.nickname)},
             {"password", or_null(link.password)},
             {"privilegeKey", or_null(link.privilege_key)},
             {"raw", link.raw}};
}

} // namespace orvane_yorn::connect_url
