/*
 * Puts the JSON library behind functions that report bad input by their result instead of an
 * exception. Text is scanned for its depth before the parser sees it, and writing replaces invalid
 * UTF-8 rather than throwing. A binary value serves as the carrier for text that is JSON already,
 * which to_text hands out unchanged.
 */
#include "base/json.hpp"

#include <cmath>

#include "base/text.hpp"

#include <fmt/format.h>

// The definition that the `extern template` declarations refer to; without it their users wouldn't
// link.
template class nlohmann::basic_json<>;

namespace orvane_yorn {
namespace {

// Copying and writing a value recurse, so depth from outside could use up the stack.
bool nests_too_deep(std::string_view text)
{
    constexpr int deepest = 256;
    int depth = 0;
    bool quoted = false;
    // Stops at the 257th open level; 256 still pass.
    for (std::size_t at = 0; at < text.size() && depth <= deepest; ++at) {
        char c = text[at];
        // Brackets inside strings don't count. Within one, a backslash skips the next character,
        // so the escaped quote in "a\"[" doesn't end it.
        if (c == '"')
            quoted = !quoted;
        else if (quoted)
            at += c == '\\';
        else
            depth += (c == '[' || c == '{') - (c == ']' || c == '}');
    }
    return depth > deepest;
}

} // namespace

std::optional<json> parse_json(std::string_view text)
{
    if (nests_too_deep(text))
        return {};
    // With exceptions turned off, a syntax error yields a discarded value.
    json value = json::parse(text, nullptr, false);
    if (value.is_discarded())
        return {};
    return std::optional<json>(std::in_place, std::move(value));
}

std::string why_not_json(std::string_view text)
{
    // The same check in the same order as in parse_json, so that the reason given matches the
    // refusal.
    if (nests_too_deep(text))
        return "nested too deep";
    try {
        std::ignore = json::parse(text);
        return "";
    } catch (const json::exception& problem) {
        const std::string_view words = problem.what(); // "[json.exception.parse_error.101] parse error at …"
        return valid_utf8(words.substr(words.find(' ') + 1));
    }
}

std::string to_text(const json& value)
{
    if (value.is_binary())
        return {reinterpret_cast<const char*>(value.get_binary().data()), value.get_binary().size()};
    return value.dump(-1, ' ', false, json::error_handler_t::replace);
}

std::string to_pretty_text(const json& value)
{
    return value.dump(2, ' ', false, json::error_handler_t::replace);
}

json json_number(double value)
{
    if (!std::isfinite(value))
        return nullptr;
    // Below 9e15 a double holds each whole number exactly, so nothing is lost: 2.0 is written as
    // 2, while 2.5 and 1e16 stay floating-point.
    return std::abs(value) < 9e15 && value == std::trunc(value) ? json(std::int64_t(value)) : json(value);
}

json already_written(std::string_view text)
{
    auto* bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    return json::binary(std::vector(bytes, bytes + text.size()));
}

void append_quoted(std::string& out, std::string_view text)
{
    out += '"';
    // Where the run not yet copied begins. For a"b, the quote at 1 flushes a, adds the escaped
    // quote and sets this to 2; the b follows after the loop.
    std::size_t plain = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        // Unsigned, so that the bytes of multi-byte characters don't compare as control
        // characters.
        unsigned char c = text[at];
        if (c >= 0x20 && c != '"' && c != '\\')
            continue;
        out += text.substr(plain, at - plain);
        out += c < 0x20 ? fmt::format("\\u{:04x}", c) : std::string{'\\', char(c)};
        plain = at + 1;
    }
    out += text.substr(plain);
    out += '"';
}

} // namespace orvane_yorn
