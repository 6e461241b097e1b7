#include "base/row.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

namespace orvane_yorn {

const std::string& arg(const Row& row, std::string_view property)
{
    static const std::string none;
    auto found = row.find(property);
    return found == row.end() ? none : found->second;
}

std::int64_t num(const Row& row, std::string_view property, std::int64_t otherwise)
{
    return parse_integer(arg(row, property)).value_or(otherwise);
}

std::int64_t int_of(const Row& row, std::string_view property, std::int64_t otherwise)
{
    return parse_int(arg(row, property), otherwise);
}

std::int64_t row_int(const Row& row, std::string_view property)
{
    return saturate(parse_decimal(trim(arg(row, property))).value_or(0));
}

std::size_t bytes_of(const Row& row)
{
    std::size_t bytes = 128;
    for (const auto& [property, value] : row)
        bytes += 128 + property.size() + value.size();
    return bytes;
}

} // namespace orvane_yorn
