#include "tree/readers.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

namespace orvane_yorn::tree {
namespace {

bool has_word(std::string_view text, std::string_view word)
{
    auto is_letter = [&](std::size_t at) { return at < text.size() && text[at] >= 'a' && text[at] <= 'z'; };
    for (std::size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1))
        if ((at == 0 || !is_letter(at - 1)) && !is_letter(at + word.size()))
            return true;
    return false;
}

} // namespace

std::int64_t n(const Row& row, std::string_view property)
{
    return parse_integer(trim(arg(row, property))).value_or(0);
}

bool flag(const Row& row, std::string_view property)
{
    const std::string_view value = trim(arg(row, property));
    if (value.size() < 2)
        return value == "1";
    const std::string word = ascii_lower(value);
    return word == "on" || word == "true";
}

std::uint32_t icon(const Row& row, std::string_view property)
{
    return std::uint32_t(n(row, property));
}

std::vector<std::string_view> server_groups_of(const Row& client)
{
    std::vector<std::string_view> groups = split(arg(client, "client_servergroups"), ',');
    for (std::string_view& group : groups)
        group = trim(group);
    std::erase(groups, "");
    return groups;
}

bool looks_like_music_bot(const Row& client)
{
    if (const std::string& playlist = arg(client, "client_playlist_id"); !playlist.empty() && playlist != "0")
        return true;
    const std::string version = lower(arg(client, "client_version"));
    return version.contains("dralvenmusic") || version.contains("musicbot") || has_word(version, "music");
}

std::int64_t client_type(const Row& client)
{
    const std::int64_t base = n(client, "client_type");
    const std::int64_t exact = num(client, "client_type_exact", base);
    if (exact == music_bot || base == music_bot || looks_like_music_bot(client))
        return music_bot;
    if (exact == query_client || base == query_client)
        return query_client;
    return exact == 0 || exact == 3 || exact == 5 ? exact : base;
}

bool is_shown(std::int64_t client_type)
{
    return client_type == 0 || client_type == music_bot || client_type == 5;
}

} // namespace orvane_yorn::tree
