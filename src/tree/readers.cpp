/*
 * Reads icon ids and comma-separated lists out of the texts of properties.
 */
#include "tree/readers.hpp"

#include "base/text.hpp"

namespace orvane_yorn::tree {

std::uint32_t icon(std::string_view value)
{
    // The cast wraps at 32 bits: -1 and 4294967295 give the same icon.
    return std::uint32_t(num(value));
}

std::vector<std::string_view> list_of(std::string_view value)
{
    std::vector<std::string_view> entries = split(value, ',');
    for (std::string_view& entry : entries)
        entry = trim(entry);
    std::erase(entries, "");
    return entries;
}

} // namespace orvane_yorn::tree
