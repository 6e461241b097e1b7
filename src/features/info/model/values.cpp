/*
 * Reads numbers and quotas out of the text of a server's properties and writes page values back as
 * such text, with a fallback where a value can't be read.
 */
#include "features/info/model/values.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

namespace orvane_yorn::features::info::model {
namespace {

std::size_t after_sign(std::string_view text, std::size_t at)
{
    return at + (at < text.size() && (text[at] == '+' || text[at] == '-'));
}

std::size_t after_digits(std::string_view text, std::size_t at)
{
    return std::min(text.find_first_not_of("0123456789", at), text.size());
}

} // namespace

double parse_float(std::string_view text, double otherwise)
{
    text = trim(text);
    std::size_t end = after_digits(text, after_sign(text, 0));
    if (end < text.size() && text[end] == '.')
        end = after_digits(text, end + 1);
    // An "e" counts only with digits behind it: "12.5e3ms" is read as 12500, "5em" as 5.
    if (end < text.size() && (text[end] == 'e' || text[end] == 'E'))
        if (const std::size_t first = after_sign(text, end + 1); after_digits(text, first) > first)
            end = after_digits(text, first);
    // Unreadable text and a number too large for a double both end up as `otherwise`.
    const double value = parse_decimal(text.substr(0, end)).value_or(NAN);
    return std::isfinite(value) ? value : otherwise;
}

double float_of(const Row& row, std::string_view property, double otherwise)
{
    return parse_float(arg(row, property), otherwise);
}

json quota_of(const Row& row, std::string_view property)
{
    const std::int64_t quota = leading_num(row, property, -1);
    // A missing or negative quota means no limit; 0 stays a number.
    return quota < 0 ? json("unlimited") : json(quota);
}

const std::string& or_unknown(const std::string& text)
{
    return text.empty() ? unknown : text;
}

std::string value_text(const json& value)
{
    if (value.is_string())
        return value.get<std::string>();
    // Null, arrays and objects become empty text.
    return value.is_boolean() || value.is_number() ? to_text(value) : "";
}

std::string flag01(bool on)
{
    return on ? "1" : "0";
}

} // namespace orvane_yorn::features::info::model
