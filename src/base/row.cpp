/*
 * Reads numbers and switches from rows of texts, where arg() turns an absent property into "" and
 * so into the fallback or "off", and merges and measures such rows.
 */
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

std::int64_t num(std::string_view text, std::int64_t otherwise)
{
    // Trimming is tried only when the plain text doesn't parse.
    const auto plain = parse_integer(text);
    return plain ? *plain : parse_integer(trim(text)).value_or(otherwise);
}

std::int64_t num(const Row& row, std::string_view property, std::int64_t otherwise)
{
    return num(arg(row, property), otherwise);
}

std::int64_t leading_num(std::string_view text, std::int64_t otherwise)
{
    text = trim(text);
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+'))
        text.remove_prefix(1);
    // The sign is already off, so "-3.7 dB" leaves "3" here and gives -3. Digits that don't fit
    // give the fallback, not a cut number.
    const auto magnitude = parse_integer(text.substr(0, text.find_first_not_of("0123456789")));
    return magnitude ? (negative ? -*magnitude : *magnitude) : otherwise;
}

std::int64_t leading_num(const Row& row, std::string_view property, std::int64_t otherwise)
{
    return leading_num(arg(row, property), otherwise);
}

bool flag(std::string_view text)
{
    if (text.size() < 2)
        return text == "1";
    const std::string word = ascii_lower(trim(text));
    return word == "1" || word == "on" || word == "true" || word == "yes";
}

bool flag(const Row& row, std::string_view property)
{
    return flag(arg(row, property));
}

Row merge_rows(const Rows& rows)
{
    Row merged;
    // insert() leaves a property that is already there, so the walk goes from the last row to the
    // first.
    for (auto row = rows.rbegin(); row != rows.rend(); ++row)
        merged.insert(row->begin(), row->end());
    return merged;
}

std::size_t bytes_of(const Row& row)
{
    // A flat 128 for the row and for each property, plus the texts: one property "a" with "bc"
    // counts as 259.
    std::size_t bytes = 128;
    for (const auto& [property, value] : row)
        bytes += 128 + property.size() + value.size();
    return bytes;
}

} // namespace orvane_yorn
