/*
 * Turns the page's JSON into checked values and into the server's words for them. Each reader
 * gives either a value that can be sent or an error with a German detail for the page, so the
 * commands can stop before they ask the server. subject_of finds the kind of target in a table and
 * takes its ids through positive; family_of does the same for the two families of groups.
 */
#include "features/permissions/readers.hpp"

#include "base/text.hpp"

#include <algorithm>
#include <cmath>

namespace orvane_yorn::features::permissions {
namespace {

struct Kind {
    std::string_view word;
    std::string_view stem;
    std::vector<std::pair<std::string_view, std::string_view>> ids; // the page's member, the server's parameter
    const Family* family = nullptr;
};

// The table holds only the addresses of the two families, so it doesn't matter that they are
// constructed after it. Kinds without a family aren't groups, and Subject::group_id gives 0 for
// them.
const std::vector<Kind> kinds = {
    {"server-group", "servergroup", {{"groupId", "sgid"}}, &server_family},
    {"channel-group", "channelgroup", {{"groupId", "cgid"}}, &channel_family},
    {"channel", "channel", {{"channelId", "cid"}}},
    {"client", "client", {{"clientDatabaseId", "cldbid"}}},
    {"client-channel", "channelclient", {{"clientDatabaseId", "cldbid"}, {"channelId", "cid"}}},
};

} // namespace

const Family server_family = {"server", "servergroup", "sgid", &Tab::server_groups};
const Family channel_family = {"channel", "channelgroup", "cgid", &Tab::channel_groups};

Result<const Family*> family_of(const json& payload)
{
    const std::string word = id_text(payload, "target");
    for (const Family* family : {&server_family, &channel_family})
        if (family->word == word)
            return family;
    return fail("error.invalid", {{"detail", fmt::format("Ungültiges Gruppenziel: {}", word)}});
}

// A missing value, one that is no integer, zero and negative ones all end in the same error.
Result<std::int64_t> positive(const json& payload, std::string_view name)
{
    if (const auto value = integer(payload, name); value && *value > 0)
        return *value;
    return fail("error.invalid", {{"detail", fmt::format("Ungültiger Wert für {}", name)}});
}

Result<std::string> group_name(const json& payload)
{
    if (std::string name = trimmed(text(payload, "name")); !name.empty())
        return name;
    return fail("error.missing", {{"detail", "Gruppenname fehlt"}});
}

// No type at all means 1; one that is there but isn't 0, 1 or 2 is an error.
Result<std::int64_t> group_type(const json& payload)
{
    if (member(payload, "type").is_null())
        return 1;
    if (const auto type = integer(payload, "type"); type && *type >= 0 && *type <= 2)
        return *type;
    return fail("error.invalid", {{"detail", "Ungültiger Gruppentyp"}});
}

Result<Subject> subject_of(const json& value)
{
    const std::string word = text(value, "kind");
    const auto kind = std::ranges::find(kinds, word, &Kind::word);
    if (kind == kinds.end())
        return fail("error.invalid", {{"detail", fmt::format("Ungültiges Berechtigungsziel: {}", word)}});
    Subject subject{.stem = std::string(kind->stem), .family = kind->family};
    for (const auto& [name, parameter] : kind->ids) {
        // The first bad id ends the whole reading. Each good one is put in front of those before
        // it: clientDatabaseId 12 and channelId 7 become cid=7 cldbid=12.
        const std::int64_t id = TRY(positive(value, name));
        // The channel goes first.
        subject.ids.emplace(subject.ids.begin(), parameter, id);
    }
    return subject;
}

// Infinity and NaN give 0. The remainder is taken first because a double beyond the range of int64
// must not be converted to it. 4294967301 gives 5, and -1 gives 4294967295, which is -1 again as a
// signed 32-bit number.
std::uint32_t low_32_bits(double value)
{
    return std::isfinite(value) ? std::uint32_t(std::int64_t(std::fmod(value, 0x1p32))) : 0;
}

} // namespace orvane_yorn::features::permissions
