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
// Strict: a sign and digits, nothing else.
std::int64_t num(const Row& row, std::string_view property, std::int64_t otherwise = 0);
// As `parse_int`.
std::int64_t int_of(const Row& row, std::string_view property, std::int64_t otherwise = 0);
// Lenient: trimmed, may have a fraction; 0 when it is no number.
std::int64_t row_int(const Row& row, std::string_view property);

// About what it takes in memory.
std::size_t bytes_of(const Row& row);

} // namespace orvane_yorn
