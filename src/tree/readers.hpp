#pragma once
#include "base/row.hpp"

// What channels and clients hold beside numbers and switches.
namespace orvane_yorn::tree {

// Servers write the same icon signed or unsigned.
std::uint32_t icon(std::string_view value);
// Separated by commas, without empty entries. They point into the argument.
std::vector<std::string_view> list_of(std::string_view value);

inline std::uint32_t icon(const Row& row, std::string_view property)
{
    return icon(arg(row, property));
}

} // namespace orvane_yorn::tree
