#include "tree/readers.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

namespace orvane_yorn::tree {

std::int64_t n(std::string_view value)
{
    return parse_integer(trim(value)).value_or(0);
}

bool flag(std::string_view value)
{
    if (value.size() < 2)
        return value == "1";
    const std::string word = ascii_lower(trim(value));
    return word == "1" || word == "on" || word == "true" || word == "yes";
}

std::uint32_t icon(std::string_view value)
{
    return std::uint32_t(n(value));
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
