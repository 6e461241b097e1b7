#pragma once
#include "base/json.hpp"

namespace orvane_yorn::connect_url {

// What a link such as "oynserver://host:9987?nickname=Ann&channel=Lobby" asks for.
struct ParsedConnectUrl {
    std::string address; // the host, with its port when the link names one
    std::optional<std::string> password;
    std::optional<std::string> channel_password;
    std::optional<std::string> default_channel; // a path, or "/" and a channel's id
    std::optional<std::string> nickname;
    std::optional<std::string> privilege_key;
    std::string raw;
};

inline constexpr std::array<std::string_view, 6> schemes = {"oynserver", "orv2server", "dvk2server",
                                                            "zizodezir", "vorazodud",  "ts3server"};

bool is_connect_url(std::string_view text);
// Nothing when the text isn't such a link or has no host.
std::optional<ParsedConnectUrl> parse_connect_url(std::string_view text);

// As the page reads it: `json value = link;`
void to_json(json& value, const ParsedConnectUrl& link);

} // namespace orvane_yorn::connect_url
