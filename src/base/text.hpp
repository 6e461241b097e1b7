#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orvane_yorn {

// Bad bytes become replacement characters. Texts from outside pass here once, where they enter.
std::string valid_utf8(std::string_view bytes);

// Without Unicode white space at both ends. The result points into the argument.
std::string_view trim(std::string_view text);
inline std::string trimmed(std::string_view text)
{
    return std::string(trim(text));
}

// The words of the text with that between them in place of white space.
std::string respaced(std::string_view text, std::string_view separator);
// The first of them that says something, trimmed; "" when none does.
std::string first_inked(std::initializer_list<std::string_view> texts);

// Unicode lower case, the same in every locale.
std::string lower(std::string_view text);
std::string ascii_lower(std::string_view text);

std::size_t count_chars(std::string_view text);
std::string cut_chars(std::string_view text, std::size_t most);

// Empty pieces are kept. They point into the argument.
std::vector<std::string_view> split(std::string_view text, char separator);
std::string join(const std::vector<std::string>& pieces, std::string_view separator);
std::string replace_all(std::string_view text, std::string_view from, std::string_view to);

std::string to_hex(std::string_view bytes);
std::optional<std::string> from_hex(std::string_view digits);
std::string to_base64(std::string_view bytes);
// The standard alphabet with padding; anything else gives nothing.
std::optional<std::string> from_base64(std::string_view text);
// Either alphabet, up to the padding or the end. What is no digit is passed over.
std::string lenient_base64(std::string_view text);

} // namespace orvane_yorn
