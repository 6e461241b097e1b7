#pragma once
#include <charconv>
#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace orvane_yorn {

// An optional sign and decimal digits within the range of T, and nothing else: no blanks, no fraction.
template <std::integral T = std::int64_t> std::optional<T> parse_integer(std::string_view text)
{
    if (text.starts_with('+') && !text.starts_with("+-"))
        text.remove_prefix(1);
    T value{};
    auto [end, problem] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (problem != std::errc() || end != text.data() + text.size())
        return {};
    return value;
}

// As servers write numbers: white space before them and anything after the digits don't matter.
std::int64_t parse_int(std::string_view text, std::int64_t otherwise = 0);
// The same, but nothing when there are no digits, and too large ones are held to the range.
std::optional<std::int64_t> parse_optional_int(std::string_view text);

// As `parse_integer`, for a floating-point number; "inf" and "nan" count.
std::optional<double> parse_decimal(std::string_view text);

// Cut toward zero and held to the range; not-a-number gives 0.
std::int64_t saturate(double value);

// The shortest text that reads back as the same finite number, never with an exponent.
std::string decimal_text(double value);

} // namespace orvane_yorn
