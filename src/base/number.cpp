/*
 * Converts between doubles, decimal text and 64-bit integers independently of the locale, with
 * defined results for values out of range.
 */
#include "base/number.hpp"

#include <cmath>
#include <glib.h>

namespace orvane_yorn {

std::optional<double> parse_decimal(std::string_view text)
{
    // from_chars knows no plus sign. In "+-5" it stays, so that the text is refused.
    if (text.starts_with('+') && !text.starts_with("+-"))
        text.remove_prefix(1);
    double value = 0;
    auto [end, problem] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (problem == std::errc::invalid_argument || end != text.data() + text.size())
        return {};
    // Out of range, from_chars leaves no usable value; g_ascii_strtod makes "1e999" infinite.
    return problem == std::errc() ? value : g_ascii_strtod(std::string(text).c_str(), nullptr);
}

std::int64_t saturate(double value)
{
    if (std::isnan(value))
        return 0;
    // 2^63 is one more than INT64_MAX, and converting it would be undefined.
    if (value >= 0x1p63)
        return INT64_MAX;
    return value <= -0x1p63 ? INT64_MIN : std::int64_t(value);
}

std::string decimal_text(double value)
{
    // The fixed form of a large number has all its exact digits, not only those that are needed.
    const bool large = std::abs(value) >= 1e17;
    // Small numbers are long in fixed form: 5e-324 takes 326 characters.
    char buffer[400];
    const auto format = large ? std::chars_format::scientific : std::chars_format::fixed;
    std::string text(buffer, std::to_chars(buffer, std::end(buffer), value, format).ptr);
    if (large) {
        // The exponent plus one is the number of digits: 1.5e+20 gives 21, so "15" is filled up
        // with zeros to 21 characters, or 22 with a minus sign. The value must be finite, as other
        // texts have no exponent.
        const std::size_t length = *parse_integer<std::size_t>(text.substr(text.find('e') + 1)) + 1 + (value < 0);
        text.erase(text.find('e'));
        std::erase(text, '.');
        text.resize(length, '0');
    }
    return text;
}

} // namespace orvane_yorn
