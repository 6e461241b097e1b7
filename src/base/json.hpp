#pragma once
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

extern template class nlohmann::basic_json<>;

namespace orvane_yorn {

using json = nlohmann::json;

// Nothing when the text isn't JSON or nests deeper than any of our documents does.
std::optional<json> parse_json(std::string_view text);
// The parser's own words for such a text.
std::string why_not_json(std::string_view text);

std::string to_text(const json& value);
// Two blanks a level, no line break at the end.
std::string to_pretty_text(const json& value);

// What `shape` makes of each item, without those of which it makes null.
template <typename Items, typename Shape> json list_of(const Items& items, Shape shape)
{
    json list = json::array();
    for (const auto& item : items)
        if (json entry = std::invoke(shape, item); !entry.is_null())
            list.push_back(std::move(entry));
    return list;
}

// An integer when it is whole and below 9e15; null when it isn't finite.
json json_number(double value);

// A large value that is JSON text already. It can be a whole answer or a whole event argument, not a member of one.
json already_written(std::string_view text);

// Appends the text in quotes, escaped as JSON. It must be valid UTF-8.
void append_quoted(std::string& out, std::string_view text);

} // namespace orvane_yorn
