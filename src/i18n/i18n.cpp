#include "i18n/i18n.hpp"

#include "base/assets.hpp"
#include "base/json.hpp"
#include "base/system.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <fmt/format.h>
#include <optional>
#include <tuple>

namespace orvane_yorn::i18n {
namespace {

// Refusals as servers word them.
constexpr std::pair<std::string_view, std::string_view> said_by_servers[] = {
    {"error.refusedAlreadyThere", "already member of channel"},
    {"error.refusedBanned", "connection failed, you are banned"},
    {"error.refusedBroadcast", "Broadcast does not exist"},
    {"error.refusedChannel", "invalid channelID"},
    {"error.refusedChannelFull", "channel maxclient reached"},
    {"error.refusedChannelName", "channel name is already in use"},
    {"error.refusedClient", "invalid clientID"},
    {"error.refusedClones", "too many clones already connected"},
    {"error.refusedCommand", "command not found"},
    {"error.refusedDefaultChannel", "cannot delete default channel"},
    {"error.refusedDefaultGroup", "access to default group is forbidden"},
    {"error.refusedDuplicate", "database duplicate entry"},
    {"error.refusedDuplicatePermission", "duplicate entry"},
    {"error.refusedEmpty", "empty result set"},
    {"error.refusedFamilyFull", "channel maxfamily reached"},
    {"error.refusedFileExists", "file already exists"},
    {"error.refusedFileMissing", "file not found"},
    {"error.refusedFilePath", "invalid file path"},
    {"error.refusedFlood", "client is flooding"},
    {"error.refusedGroup", "invalid group ID"},
    {"error.refusedGroupPower", "insufficient group modify power"},
    {"error.refusedKey", "invalid privilege key"},
    {"error.refusedLogin", "invalid loginname or password"},
    {"error.refusedNickname", "nickname is already in use"},
    {"error.refusedNoRows", "database empty result set"},
    {"error.refusedNotEmpty", "channel not empty"},
    {"error.refusedOnline", "client is online"},
    {"error.refusedOrder", "invalid channel order"},
    {"error.refusedParameter", "invalid parameter"},
    {"error.refusedParameterSize", "invalid parameter size"},
    {"error.refusedPassword", "invalid channel password"},
    {"error.refusedPermission", "invalid permission ID"},
    {"error.refusedPermissionPower", "insufficient permission modify power"},
    {"error.refusedPermissions", "insufficient client permissions"},
    {"error.refusedPlaylist", "playlist not found"},
    {"error.refusedQuery", "query account already exists"},
    {"error.refusedServerFull", "server maxclient reached"},
    {"error.refusedServerPassword", "invalid server password"},
    {"error.refusedSong", "song not found"},
    {"error.refusedStreams", "too many streams"},
    {"error.refusedUnchanged", "database no modifications"},
};

struct Reading {
    std::size_t own_letters = 0; // of the pattern, so not of the values
    Values values;
};

// The opposite of `fill`: what stands in the text for the pattern's placeholders. Nothing when it isn't that text.
std::optional<Reading> read(std::string_view pattern, std::string_view text)
{
    Reading reading;
    for (std::string_view name;;) {
        const std::size_t open = pattern.find('{');
        const std::string_view words = pattern.substr(0, open);
        const bool is_last = open == pattern.npos;
        const std::size_t at = !is_last ? text.find(words)
            : text.ends_with(words)     ? text.size() - words.size()
                                        : text.npos;
        if (at == text.npos || (name.empty() && at != 0))
            return {};
        if (!name.empty())
            reading.values.emplace_back(name, text.substr(0, at));
        reading.own_letters += words.size();
        if (is_last)
            return reading;
        const std::size_t close = pattern.find('}', open);
        name = pattern.substr(open + 1, close - open - 1);
        pattern.remove_prefix(std::min(close, pattern.size() - 1) + 1);
        text.remove_prefix(at + words.size());
    }
}

// Persian has digits of its own, and is written from right to left: a name or a number in it keeps its own order.
std::string in_persian(std::string_view value)
{
    std::string written;
    const bool is_number = std::ranges::all_of(value, [](char c) { return c >= '0' && c <= '9'; });
    for (char c : value)
        written += is_number ? std::string{'\xDB', static_cast<char>('\xB0' + (c - '0'))} : std::string{c};
    return "\u2068" + written + "\u2069";
}

} // namespace

std::string system_locale()
{
    std::string locale = valid_utf8(environment("LANG"));
    return locale.empty() ? "de-DE" : locale;
}

std::string language_of(std::string_view locale)
{
    std::string code = ascii_lower(locale.substr(0, locale.find_first_of("-_")));
    for (const char* known : {"de", "en", "nl", "pt", "hu", "es", "ru", "it", "tr", "pl", "fa", "be"})
        if (code == known)
            return code;
    return "de";
}

std::string fill(std::string_view pattern, const Values& values)
{
    std::string text;
    for (std::size_t at = 0; at < pattern.size(); ++at) {
        std::size_t end = pattern[at] == '{' ? pattern.find('}', at) : pattern.npos;
        auto value = end == pattern.npos
            ? values.end()
            : std::ranges::find(values, pattern.substr(at + 1, end - at - 1), &Values::value_type::first);
        if (value == values.end()) {
            text += pattern[at];
        } else {
            text += value->second;
            at = end;
        }
    }
    return text;
}

void Texts::set_locale(std::string_view locale)
{
    language = language_of(locale.empty() ? system_locale() : std::string(locale));
}

std::string Texts::t(std::string_view key, const Values& values) const
{
    for (const std::string& code : {language, std::string("en"), std::string("de")}) {
        const Catalog& texts = catalog(code, key.substr(0, key.find('.')));
        if (auto found = texts.find(key); found != texts.end()) {
            Values said = values;
            for (auto& [name, value] : said) {
                if (name.starts_with("error") || name == "service")
                    value = translated(value);
                if (code == "fa" && !value.empty())
                    value = in_persian(value);
            }
            return fill(found->second, said);
        }
    }
    return std::string(key);
}

std::string Texts::translated(std::string_view error) const
{
    // Longer ones come from outside, and would keep the core busy.
    constexpr std::size_t longest = 2000;
    if (error.empty() || error.size() > longest)
        return std::string(error);
    std::string_view key;
    Reading best;
    auto consider = [&](std::string_view name, std::string_view pattern) {
        if (auto found = read(pattern, error); found && found->own_letters > best.own_letters)
            std::tie(key, best) = std::pair(name, std::move(*found));
    };
    for (const char* written_in : {"de", "en"})
        for (const auto& [name, pattern] : catalog(written_in, "error"))
            consider(name, pattern);
    for (const auto& [name, words] : said_by_servers)
        consider(name, words);
    return key.empty() ? std::string(error) : t(key, best.values);
}

const Texts::Catalog& Texts::catalog(const std::string& language, std::string_view area) const
{
    auto [entry, is_new] = loaded.try_emplace(fmt::format("/catalogs/{}/{}.json", language, area));
    if (is_new)
        if (auto document = parse_json(asset(entry->first).value_or("")))
            entry->second = document->get<Catalog>();
    return entry->second;
}

} // namespace orvane_yorn::i18n
