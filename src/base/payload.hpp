#pragma once
#include "base/json.hpp"

#include <cstdint>
#include <vector>

// Readers for JSON from outside. None fails; what isn't an object has no members.
namespace orvane_yorn {

// As a member's name: the payload itself, for commands that take a bare value.
inline constexpr std::string_view bare;

// Null when there is none.
const json& member(const json& payload [[clang::lifetimebound]], std::string_view name);

std::string text(const json& payload, std::string_view name);
std::optional<std::string> opt_text(const json& payload, std::string_view name);
// The payload itself when it is a text, else its member.
std::string id_text(const json& payload, std::string_view name);

// The text itself, any other value as JSON writes it, "" for null.
std::string plain_text(const json& payload, std::string_view name);

// A number, cut toward zero and held to the range, or a text of digits.
std::optional<std::int64_t> integer(const json& payload, std::string_view name);
// A number, or a text that reads as one.
std::optional<double> number(const json& payload, std::string_view name);
std::optional<bool> opt_boolean(const json& payload, std::string_view name);
bool boolean(const json& payload, std::string_view name, bool otherwise = false);

// 7, "7" or "ch-7". Callers reject ids below 1 themselves.
std::optional<std::int64_t> channel_id(const json& payload, std::string_view name);
// 7, "7" or "u-7".
std::optional<std::int64_t> client_id(const json& payload, std::string_view name);

// Adds those members that aren't "" or 0.
void add_known(json& object, const json& members);

// A page call's payload. Its bytes come as {"__bytes": "base64"} or {"__bytes": […]} and become one binary value each:
// millions of small ones would take long to free, too. Of a large text this takes a while.
std::optional<json> parse_payload(std::string_view text);
// {"__bytes": …} or a plain list.
std::string payload_bytes(const json& payload, std::string_view name);
// The entries that are integers within the bounds.
std::vector<std::uint64_t> id_list(const json& payload, std::string_view name, std::uint64_t least, std::uint64_t most);

} // namespace orvane_yorn
