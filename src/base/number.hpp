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

// As `parse_integer`, for a floating-point number; "inf" and "nan" count.
std::optional<double> parse_decimal(std::string_view text);

// Cut toward zero and held to the range; not-a-number gives 0.
std::int64_t saturate(double value);

// The shortest text that reads back as the same finite number, never with an exponent.
std::string decimal_text(double value);

} // namespace orvane_yorn
