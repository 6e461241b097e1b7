/*
 * Reads and writes identity strings: an offset, a V and the base64 of a masked private-key text.
 * Export lays two XOR masks over the key, and reading takes them off in the opposite order, with a
 * second scheme to try when no valid key comes out. Input may be a whole file, the string alone or
 * a bare key; each ends in with_offset, which parses the key and works out the level for its
 * offset.
 */
#include "features/profiles/ts3.hpp"

#include "base/encodings.hpp"
#include "base/number.hpp"
#include "base/text.hpp"
#include "protocol/hash.hpp"

#include <fmt/format.h>
#include <glib.h>

namespace orvane_yorn::features::profiles::ts3 {
namespace {

using identity::Identity;

// Fixed by the file format, and no secret. Its first hundred characters take part, as characters.
constexpr std::string_view obfuscation_key = "b9dfaa7bee6ac57ac7b65f1094a1c155e747327bc2fe5d51c512023fe54a2802"
                                             "01004e90ad1daaae1075d53b7d571c30e063b5a62a4a017bb394833aa0983e6e";
constexpr std::size_t digest_size = 20;
// The largest number up to which a double holds every integer exactly. parse_input refuses offsets
// above it.
constexpr std::uint64_t largest_offset = (1ull << 53) - 1;

// Bytes beyond the shorter of the two stay as they are. XOR undoes itself, so export and reading
// share these helpers.
void xor_start(std::string& bytes, std::string_view mask)
{
    for (std::size_t at = 0; at < std::min(bytes.size(), mask.size()); ++at)
        bytes[at] ^= mask[at];
}

void xor_key(std::string& bytes)
{
    xor_start(bytes, obfuscation_key.substr(0, 100));
}

// The digest covers what follows the first twenty bytes, as a C string: it ends at a zero byte.
void xor_digest(std::string& bytes)
{
    // The mask changes only the first twenty bytes and the digest covers only later ones, so a
    // reader computes the same digest as the writer. The minimum keeps the pointer within short
    // input.
    xor_start(bytes, protocol::sha1(bytes.c_str() + std::min(bytes.size(), digest_size)));
}

std::string standard_reading(std::string bytes)
{
    if (bytes.size() <= digest_size)
        return "";
    // The digest was taken over bytes already masked with the key, so it has to come off first.
    xor_digest(bytes);
    xor_key(bytes);
    // The text ends at the first zero byte, and characters outside the base64 alphabet are
    // dropped.
    std::string key = bytes.c_str();
    std::erase_if(key, [](char c) { return !g_ascii_isalnum(c) && !std::string_view("+/=").contains(c); });
    return key;
}

// Some other programs hide the key behind a running sum.
std::string alternative_reading(std::string bytes)
{
    // Each byte is unmasked with the sum of the plain bytes before it, OR its place; both wrap at
    // 256. For 30 51 in hex, the first stays 30 and the second becomes 51 ^ (30 | 01) = 60.
    std::uint8_t sum = 0, place = 0;
    for (char& byte : bytes) {
        byte = char(byte ^ (sum | place++));
        sum += byte;
    }
    // A DER key starts with this tag and is turned into base64; other results are taken as text
    // already.
    constexpr char der_sequence = 0x30;
    return bytes.starts_with(der_sequence) ? to_base64(bytes) : respaced(valid_utf8(bytes), "");
}

// What follows `identity =` at the very start of the text.
std::optional<std::string_view> after_assignment(std::string_view text)
{
    constexpr std::string_view word = "identity";
    if (ascii_lower(text.substr(0, word.size())) != word)
        return {};
    // The equals sign must be the next thing after blanks, so "Identity = x" passes and
    // "identity_old=x" doesn't.
    const std::string_view rest = trim(text.substr(word.size()));
    return rest.starts_with('=') ? std::optional(rest.substr(1)) : std::nullopt;
}

std::optional<std::string_view> first_assignment(std::string_view text)
{
    for (; !text.empty(); text.remove_prefix(1))
        if (auto rest = after_assignment(text))
            return rest;
    return {};
}

std::string_view identity_string(std::string_view text)
{
    // More than two pieces means that both quotes are there: "5Vabc" in quotes splits into
    // nothing, 5Vabc and the rest.
    if (auto pieces = split(first_assignment(text).value_or(""), '"'); pieces.size() > 2)
        return trim(pieces[1]);
    // Without a quoted value, the first line that starts with the assignment counts. If there is
    // none, the whole text is taken as the identity string.
    for (std::string_view line : split(text, '\n'))
        if (auto rest = after_assignment(trim(line))) {
            text = trim(*rest);
            break;
        }
    text.remove_prefix(text.starts_with('"'));
    text.remove_suffix(text.ends_with('"'));
    return text;
}

Result<Identity> with_offset(const std::string& private_key, std::uint64_t key_offset)
{
    Result<Identity> found = parse_key(private_key);
    if (found) {
        // Puts back the text that was given, whatever form the parser chose for it.
        found->private_key = private_key;
        found->key_offset = key_offset;
        found->security_level = identity::security_bits(found->public_key, key_offset);
    }
    return found;
}

// Readers take the first `identity=` wherever it stands, so a name must bring neither lines nor a value of its own.
std::string harmless_name(std::string_view name)
{
    std::string line(name);
    std::ranges::replace_if(line, [](char c) { return g_ascii_iscntrl(c); }, ' ');
    // Quotes matter only if the name contains an assignment. Once they are replaced, the first
    // quotes after it are those of the real identity line, which identity_string then picks.
    return first_assignment(line) ? replace_all(line, "\"", "'") : line;
}

} // namespace

std::string export_ini(std::string_view name, std::string_view private_key, std::uint64_t key_offset)
{
    std::string bytes = respaced(private_key, "");
    // The order matters: the digest is taken over the masked bytes.
    xor_key(bytes);
    xor_digest(bytes);
    return fmt::format("[Identity]\nid={0}\nidentity=\"{1}V{2}\"\nnickname={0}", harmless_name(name), key_offset,
                       to_base64(bytes));
}

std::string decode_file(std::string_view bytes)
{
    if (bytes.starts_with("\xff\xfe"))
        return from_utf16(bytes.substr(2), std::endian::little).text;
    if (bytes.starts_with("\xfe\xff"))
        return from_utf16(bytes.substr(2), std::endian::big).text;
    return valid_utf8(bytes);
}

Result<Identity> parse_input(std::string_view input)
{
    const std::string_view value = identity_string(trim(without_byte_order_marks(input)));
    // In "123Vabc" this is 3, so the offset is 123 and the data starts at 4. With no digits,
    // nothing but digits, another character than V or nothing behind it, the value is read as a
    // plain key with offset 0.
    const std::size_t digits = value.find_first_not_of("0123456789");
    if (digits == 0 || digits == value.npos || value[digits] != 'V' || digits + 1 == value.size())
        return with_offset(respaced(value, ""), 0);

    const auto offset = parse_integer<std::uint64_t>(value.substr(0, digits));
    if (!offset || *offset > largest_offset)
        return fail("error.identityOffset");
    const std::string bytes = lenient_base64(value.substr(digits + 1));
    Result<Identity> found = with_offset(standard_reading(bytes), *offset);
    // When both readings fail, the error is that of the second.
    return found ? found : with_offset(alternative_reading(bytes), *offset);
}

Result<Identity> parse_key(std::string_view private_key)
{
    Result<Identity> found = Identity::parse(private_key);
    return found ? found : fail("error.identityKeyUnreadable");
}

} // namespace orvane_yorn::features::profiles::ts3
