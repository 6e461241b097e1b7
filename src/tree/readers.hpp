#pragma once
#include "base/row.hpp"

// How channels and clients are read from what a server wrote. Blanks around a value don't matter; what is malformed
// reads as 0 or false.
namespace orvane_yorn::tree {

std::int64_t n(std::string_view value);
// "1", "on", "true" or "yes".
bool flag(std::string_view value);
// Servers write the same icon signed or unsigned.
std::uint32_t icon(std::string_view value);
// Separated by commas, without empty entries. They point into the argument.
std::vector<std::string_view> list_of(std::string_view value);

inline std::int64_t n(const Row& row, std::string_view property)
{
    return n(arg(row, property));
}

inline bool flag(const Row& row, std::string_view property)
{
    return flag(arg(row, property));
}

inline std::uint32_t icon(const Row& row, std::string_view property)
{
    return icon(arg(row, property));
}

} // namespace orvane_yorn::tree
