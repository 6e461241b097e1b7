#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace orvane_yorn {

// One channel, client, group or reply item, by the server's property names.
using Row = std::map<std::string, std::string, std::less<>>;
using Rows = std::vector<Row>;

// "" when the row lacks the property.
const std::string& arg(const Row& row [[clang::lifetimebound]], std::string_view property);

// A sign and digits, with blanks around them or not. Whatever else is there, or is too large, gives `otherwise`: read
// in part, it would name another client or channel.
std::int64_t num(std::string_view text, std::int64_t otherwise = 0);
std::int64_t num(const Row& row, std::string_view property, std::int64_t otherwise = 0);

// For figures that are shown and name nothing: what follows the digits, such as a fraction or a unit, doesn't matter.
std::int64_t leading_num(std::string_view text, std::int64_t otherwise = 0);
std::int64_t leading_num(const Row& row, std::string_view property, std::int64_t otherwise = 0);

// Whether a switch is on: "1", "on", "true" or "yes".
bool flag(std::string_view text);
bool flag(const Row& row, std::string_view property);

// One row with all that they say; later ones win.
Row merge_rows(const Rows& rows);

// About what it takes in memory.
std::size_t bytes_of(const Row& row);

} // namespace orvane_yorn
