/*
 * Repairs, trims, cuts, splits and recodes UTF-8 texts and byte strings. Characters are found by
 * their continuation bytes: starts_with_space() and char_length() carry trim(), and respaced() and
 * first_inked() build on that. lower() repairs its input first, because GLib's character functions
 * need valid UTF-8. The hex and base64 readers answer nothing for malformed input, apart from
 * lenient_base64(), which tidies its digits until the strict reader takes them.
 */
#include "base/text.hpp"

#include "base/glib.hpp"

#include <algorithm>

namespace orvane_yorn {
namespace {

bool is_continuation(char byte)
{
    return (byte & 0xC0) == 0x80;
}

bool starts_with_space(std::string_view text)
{
    // The text must not be empty. The range from tab to carriage return takes in line feed,
    // vertical tab and form feed.
    if (static_cast<unsigned char>(text[0]) < 0x80)
        return text[0] == ' ' || (text[0] >= '\t' && text[0] <= '\r');
    gunichar c = g_utf8_get_char_validated(text.data(), gssize(text.size()));
    // GLib doesn't count U+0085 as a space, though Unicode does. Broken bytes give a code that
    // fails the validation, so they are never white space.
    return c == 0x85 || (g_unichar_validate(c) && g_unichar_isspace(c));
}

std::size_t char_length(std::string_view text)
{
    std::size_t length = 1;
    while (length < text.size() && is_continuation(text[length]))
        ++length;
    return length;
}

// A capital sigma has another small form at the end of a word.
bool ends_word(std::string_view before, std::string_view after)
{
    const char* last = g_utf8_find_prev_char(before.data(), before.data() + before.size());
    // The sigma needs a letter before it and none after it, so one that stands alone isn't final.
    return last && g_unichar_isalpha(g_utf8_get_char(last))
        && (after.empty() || !g_unichar_isalpha(g_utf8_get_char(after.data())));
}

} // namespace

std::string valid_utf8(std::string_view bytes)
{
    std::string text;
    const char* stop = nullptr;
    // Each round copies the valid stretch and then deals with one byte, so a character cut off
    // after two of its three bytes gives two replacements.
    while (!bytes.empty() && !g_utf8_validate_len(bytes.data(), bytes.size(), &stop)) {
        text.append(bytes.data(), stop);
        // GLib stops at a zero byte as well, but that is a valid character and is kept.
        text += *stop == 0 ? std::string_view("\0", 1) : "\uFFFD";
        bytes.remove_prefix(stop - bytes.data() + 1);
    }
    return text += bytes;
}

std::string_view trim(std::string_view text)
{
    while (!text.empty() && starts_with_space(text))
        text.remove_prefix(char_length(text));
    while (!text.empty()) {
        std::size_t last = text.size() - 1;
        // Steps back to the first byte of the last character: a no-break space at the end, C2 A0,
        // is tested and removed as a whole.
        while (last > 0 && is_continuation(text[last]))
            --last;
        if (!starts_with_space(text.substr(last)))
            break;
        text = text.substr(0, last);
    }
    return text;
}

std::string respaced(std::string_view text, std::string_view separator)
{
    std::string joined;
    // Each trim() takes off the white space before the next word, so the text starts with a word
    // and every round gets further: "  a  b " with "-" gives "a-b".
    for (text = trim(text); !text.empty(); text = trim(text)) {
        std::size_t end = 0;
        while (end < text.size() && !starts_with_space(text.substr(end)))
            end += char_length(text.substr(end));
        joined.append(joined.empty() ? "" : separator).append(text.substr(0, end));
        text.remove_prefix(end);
    }
    return joined;
}

std::string first_inked(std::initializer_list<std::string_view> texts)
{
    for (std::string_view text : texts)
        if (!trim(text).empty())
            return trimmed(text);
    return "";
}

std::string lower(std::string_view text)
{
    if (std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; }))
        return ascii_lower(text);
    const std::string valid = valid_utf8(text);
    const std::string_view all = valid;
    std::string lowered;
    for (std::size_t at = 0; at < all.size(); at += char_length(all.substr(at))) {
        gunichar c = g_utf8_get_char(&all[at]);
        char buffer[6];
        // This letter becomes two characters, which g_unichar_tolower() can't return. In the next
        // case, 2 is the length of the sigma in bytes.
        if (c == U'İ')
            lowered += "i\u0307";
        else if (c == U'Σ' && ends_word(all.substr(0, at), all.substr(at + 2)))
            lowered += "ς";
        else
            lowered.append(buffer, g_unichar_to_utf8(g_unichar_tolower(c), buffer));
    }
    return lowered;
}

std::string ascii_lower(std::string_view text)
{
    std::string lowered(text);
    for (char& c : lowered)
        if (c >= 'A' && c <= 'Z')
            c += 'a' - 'A';
    return lowered;
}

std::size_t count_chars(std::string_view text)
{
    // Each character has exactly one byte that isn't a continuation: "añb" has 4 bytes, one of
    // them a continuation, so 3 characters.
    return text.size() - std::ranges::count_if(text, is_continuation);
}

std::string cut_chars(std::string_view text, std::size_t most)
{
    std::size_t end = 0;
    for (; most > 0 && end < text.size(); --most)
        end += char_length(text.substr(end));
    return std::string(text.substr(0, end));
}

std::vector<std::string_view> split(std::string_view text, char separator)
{
    std::vector<std::string_view> pieces;
    // There is one piece more than there are separators, so even an empty text gives one empty
    // piece and the result is never empty.
    for (std::size_t at; (at = text.find(separator)) != text.npos; text.remove_prefix(at + 1))
        pieces.push_back(text.substr(0, at));
    pieces.push_back(text);
    return pieces;
}

std::string join(const std::vector<std::string>& pieces, std::string_view separator)
{
    std::string text;
    // The first piece is told by its address, so empty or equal pieces still get their separators.
    for (const std::string& piece : pieces)
        text.append(&piece == pieces.data() ? "" : separator).append(piece);
    return text;
}

std::string replace_all(std::string_view text, std::string_view from, std::string_view to)
{
    std::string replaced;
    // An empty pattern would be found at the start forever. What was put in isn't searched again:
    // "aaa" with "aa" replaced by "a" gives "aa".
    for (std::size_t at; !from.empty() && (at = text.find(from)) != text.npos; text.remove_prefix(at + from.size()))
        replaced.append(text.substr(0, at)).append(to);
    return replaced += text;
}

std::string to_hex(std::string_view bytes)
{
    std::string digits;
    for (unsigned char byte : bytes)
        digits += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return digits;
}

std::optional<std::string> from_hex(std::string_view digits)
{
    if (digits.size() % 2 != 0)
        return {};
    std::string bytes;
    for (std::size_t at = 0; at < digits.size(); at += 2) {
        int high = g_ascii_xdigit_value(digits[at]), low = g_ascii_xdigit_value(digits[at + 1]);
        if (high < 0 || low < 0)
            return {};
        bytes += char(high << 4 | low);
    }
    return bytes;
}

std::string to_base64(std::string_view bytes)
{
    return take_text(g_base64_encode(reinterpret_cast<const guchar*>(bytes.data()), bytes.size()));
}

std::optional<std::string> from_base64(std::string_view text)
{
    // With nothing but "=" the search gives npos, and adding 1 wraps it to 0, an empty body.
    std::string_view body = text.substr(0, text.find_last_not_of('=') + 1);
    auto is_digit = [](char c) { return g_ascii_isalnum(c) || c == '+' || c == '/'; };
    if (text.size() % 4 != 0 || text.size() - body.size() > 2 || !std::ranges::all_of(body, is_digit))
        return {};
    std::string bytes(text);
    gsize size = 0;
    // GLib refuses an empty text here. Decoding in place works because the bytes take less room
    // than their digits.
    if (!bytes.empty())
        g_base64_decode_inplace(bytes.data(), &size);
    bytes.resize(size);
    return bytes;
}

std::string lenient_base64(std::string_view text)
{
    std::string digits;
    for (char c : text.substr(0, text.find('=')))
        if (g_ascii_isalnum(c) || c == '+' || c == '/')
            digits += c;
        else if (c == '-' || c == '_')
            digits += c == '-' ? '+' : '/';
    // A single digit left over carries six bits, too few for a byte, and no padding could make it
    // valid.
    if (digits.size() % 4 == 1)
        digits.pop_back();
    // Two digits over get two "=", three get one; the outer remainder turns 4 into 0 for a full
    // group.
    digits.append((4 - digits.size() % 4) % 4, '=');
    return from_base64(digits).value_or("");
}

} // namespace orvane_yorn
