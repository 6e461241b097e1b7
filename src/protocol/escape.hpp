#pragma once
#include <string>
#include <string_view>

namespace orvane_yorn::protocol {

// The characters that can't stand in a command's value, and the letters that stand for them after a backslash.
inline constexpr std::string_view escaped_characters = "\\/ |\a\b\t\n\v\f\r";
inline constexpr std::string_view escape_letters = "\\/spabtnvfr";

std::string escape_cmd(std::string_view text);

} // namespace orvane_yorn::protocol
