/*
 * Builds the tree's JSON text in pieces and hashes it on the way, all but what `lamp` writes: that
 * hashes the text before such a piece, then moves `hashed` past it.
 */
#include "tree/writer.hpp"

#include <bit>
#include <fmt/format.h>

namespace orvane_yorn::tree {

Writer& Writer::operator<<(std::int64_t number)
{
    const fmt::format_int digits(number);
    return *this << std::string_view(digits.data(), digits.size());
}

Writer& Writer::operator<<(Quoted value)
{
    append_quoted(tree.text, value.text);
    return *this;
}

Writer& Writer::operator<<(QuotedOrNull value)
{
    return value.text.empty() ? *this << "null" : *this << Quoted{value.text};
}

void Writer::icon(std::uint32_t id, std::string_view server_uid, const std::string* title)
{
    *this << R"({"iconId":)" << id << R"(,"serverUniqueId":)" << Quoted{server_uid};
    if (title)
        *this << R"(,"title":)" << Quoted{*title};
    *this << "}";
}

void Writer::catch_up()
{
    constexpr std::uint64_t odd_mixer = 0x9E3779B97F4A7C15;
    std::uint64_t& hash = tree.look.without_lamps;
    // The odd factor makes the multiplication reversible modulo 2^64, and the turn makes the order
    // of the stretches count.
    hash =
        (std::rotl(hash, 23) ^ std::hash<std::string_view>()(std::string_view(tree.text).substr(hashed))) * odd_mixer;
}

Tree Writer::finish()
{
    catch_up();
    return std::move(tree);
}

} // namespace orvane_yorn::tree
