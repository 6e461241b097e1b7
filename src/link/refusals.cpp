/*
 * Turns what a server says when it refuses something into an Error with a text key, and answers
 * questions about such an Error. A row enters through server_error, which passes its words on to
 * refusal unless the number or the lack of words settles the matter. There they are looked up in
 * the table, and a detail in brackets is set apart. The tests further down go by the Error's
 * number, its kept words, its key or several of these, because a server may give only one. The
 * shared data are constants, so the calls need no order.
 */
#include "link/refusals.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace orvane_yorn::link {
namespace {

constexpr int security_level_too_low = 519;

// What we have words of our own for. The page tells some by their numbers, which not every server gives.
struct Known {
    TextKey key;
    std::string_view words;
    // Stands in for a missing number, so that tests which go by the number also work for a refusal
    // in words; -1 leaves it missing.
    int id = -1;
};

// The whole text has to match, letter case included, which is why "duplicate entry" and "database
// duplicate entry" can both stand here.
constexpr Known known_refusals[] = {
    {"error.refusedAlreadyThere", "already member of channel"},
    {"error.refusedBanned", "connection failed, you are banned"},
    {"error.refusedBroadcast", "Broadcast does not exist"},
    {"error.refusedChannel", "invalid channelID"},
    {"error.refusedChannelFull", "channel maxclient reached", 777},
    {"error.refusedChannelName", "channel name is already in use"},
    {"error.refusedClient", "invalid clientID"},
    {"error.refusedClones", "too many clones already connected"},
    {"error.refusedCommand", "command not found", 256},
    {"error.refusedDefaultChannel", "cannot delete default channel"},
    {"error.refusedDefaultGroup", "access to default group is forbidden"},
    {"error.refusedDuplicate", "database duplicate entry"},
    {"error.refusedDuplicatePermission", "duplicate entry"},
    {"error.refusedEmpty", "empty result set"},
    {"error.refusedFamilyFull", "channel maxfamily reached"},
    {"error.refusedFileExists", "file already exists", 2050},
    {"error.refusedFileMissing", "file not found"},
    {"error.refusedFilePath", "invalid file path"},
    {"error.refusedFlood", "client is flooding", 524},
    {"error.refusedGroup", "invalid group ID"},
    {"error.refusedGroupPower", "insufficient group modify power"},
    {"error.refusedKey", "invalid privilege key"},
    {"error.refusedLogin", "invalid loginname or password"},
    {"error.refusedNickname", "nickname is already in use"},
    {"error.refusedNoRows", "database empty result set", 1281},
    {"error.refusedNotEmpty", "channel not empty"},
    {"error.refusedOnline", "client is online"},
    {"error.refusedOrder", "invalid channel order"},
    {"error.refusedParameter", "invalid parameter"},
    {"error.refusedParameterSize", "invalid parameter size"},
    {"error.refusedPassword", "invalid channel password", 781},
    {"error.refusedPermission", "invalid permission ID"},
    {"error.refusedPermissionPower", "insufficient permission modify power"},
    {"error.refusedPermissions", "insufficient client permissions", 2568},
    {"error.refusedPlaylist", "playlist not found"},
    {"error.refusedQuery", "query account already exists"},
    {"error.refusedServerFull", "server maxclient reached"},
    {"error.refusedServerPassword", "invalid server password"},
    {"error.refusedSong", "song not found"},
    {"error.refusedStreams", "too many streams"},
    {"error.refusedUnchanged", "database no modifications"},
};

// Only the refusal's text is lowered, so the words given must be in lower case already. They match
// anywhere in it, and an empty list matches nothing.
bool says(const Error& refusal, std::initializer_list<std::string_view> words)
{
    const std::string text = ascii_lower(refusal.words);
    return std::ranges::any_of(words, [&](std::string_view word) { return text.contains(word); });
}

} // namespace

Error server_error(const Row& error_line)
{
    const int id = parse_integer<int>(arg(error_line, "id")).value_or(-1);
    const std::string &words = arg(error_line, "msg"), &extra = arg(error_line, "extra_msg");
    if (id == security_level_too_low) {
        // The level comes in the extra message. Without a number there, the refusal is still told,
        // only without a level.
        const auto level = parse_integer<unsigned>(trim(extra));
        return level ? Error{"error.securityLevelNeeded", {{"level", *level}}, id}
                     : Error{"error.identityRefused", {}, id};
    }
    // Gives the extra message the form that refusal takes apart again: "insufficient client
    // permissions" and "failed_permid=4" become "insufficient client permissions
    // (failed_permid=4)".
    const std::string detail = extra.empty() ? "" : fmt::format(" ({})", extra);
    return words.empty() ? Error{"error.numbered", {{"id", fmt::format("{}{}", id, detail)}}, id}
                         : refusal(words + detail, id);
}

// "insufficient client permissions" or "insufficient client permissions (failed_permid=123)"
Error refusal(std::string words, int id)
{
    const auto known = std::ranges::find(known_refusals, words, &Known::words);
    // The server's number goes before the table's: "file already exists" gets 2050 when it comes
    // with -1, but keeps any number from 0 up.
    if (known != std::end(known_refusals))
        return {known->key, {}, id < 0 ? known->id : id, std::move(words)};
    // The first " (" counts, so the part before it holds no other, and the call below goes no
    // deeper than once.
    const std::size_t bracket = words.ends_with(')') ? words.find(" (") : words.npos;
    if (bracket == words.npos)
        return verbatim(std::move(words), id);
    // Leaves out " (" and ")", three characters: of 51 in all with the bracket at 31, the 17 from
    // 33 on remain, "failed_permid=123".
    const std::string detail = words.substr(bracket + 2, words.size() - bracket - 3);
    const Error bare = refusal(words.substr(0, bracket), id);
    // The number is taken from bare, which may have got it from the table. The full words are
    // kept, since lacks_permission looks for "failed_permid" in them.
    return {"error.withDetail", {{"error", bare}, {"detail", detail}}, bare.id, std::move(words)};
}

// Relies on server_error putting the level first among the values, and on its being held as text:
// std::get throws for another alternative.
std::optional<std::uint8_t> required_security_level(const Error& refusal)
{
    if (refusal.key != "error.securityLevelNeeded")
        return {};
    return parse_integer<std::uint8_t>(std::get<std::string>(refusal.values.front().is));
}

// Both signs are needed, the short name and the words, which "invalid parameter size" contains
// too. The number stays.
Error about_nickname(const Error& refusal, std::string_view nickname)
{
    const bool is_short = count_chars(nickname) < 3 && says(refusal, {"invalid parameter"});
    return is_short ? Error{"error.nicknameTooShort", {}, refusal.id} : refusal;
}

// Goes by the key that Questions sets when its patience runs out; no server has sent a number for
// this.
bool is_unanswered(const Error& error)
{
    return error.key == "error.commandTimeout";
}

bool is_flooding(const Error& refusal)
{
    constexpr int client_is_flooding = 524, flood_ban = 3331;
    return refusal.id == client_is_flooding || refusal.id == flood_ban || says(refusal, {"flood"});
}

// "client is flooding (please wait 2 seconds)"
std::chrono::seconds wanted_pause(const Error& refusal)
{
    // Without a digit the search gives npos, for which substr would throw; the minimum makes the
    // rest empty instead.
    const std::size_t digit = std::min(refusal.words.find_first_of("0123456789"), refusal.words.size());
    const std::string_view rest = std::string_view(refusal.words).substr(digit);
    const auto seconds = parse_integer<int>(rest.substr(0, rest.find_first_not_of("0123456789")));
    // 0 becomes one second and 300 becomes 60, so the pause stays in that range whatever the
    // server says.
    return std::chrono::seconds(std::clamp(seconds.value_or(1), 1, 60));
}

// The last two words must come together: "insufficient permission modify power" counts,
// "insufficient group modify power" doesn't.
bool lacks_permission(const Error& refusal)
{
    return refusal.id == missing_permission || says(refusal, {"2568", "missing permission", "failed_permid"})
        || (says(refusal, {"insufficient"}) && says(refusal, {"permission"}));
}

// The extern declarations in the header give these constants external linkage although they are
// const. Each word list lives as long as its constant, because an initializer_list filled in place
// keeps its array as a reference keeps a temporary.
const Meaning is_flood_ban{{"3331", "flood ban", "flooding too much", "you are banned", "antiflood"}, 3331};
const Meaning is_duplicate{{"duplicate"}};
const Meaning is_taken_login{{"query account already exists", "query_already_exists"}};
const Meaning is_invalid_key{{"token unknown", "invalid privilege key", "token invalid", "invalid token"}};
const Meaning is_unknown_client{{}, 512};
const Meaning is_unknown_group{{"invalid group id", "group_invalid_id", "invalid_group_id", "4864", "0x1300"}};
const Meaning is_unknown_broadcast{{"broadcast does not exist"}};
const Meaning is_unknown_file{{"2051", "file not found", "invalid file path"}, 2051};
// Only the number counts, yet a server that says just "file already exists" is understood too:
// refusal fills in 2050 from the table.
const Meaning is_taken_file{{}, 2050};
const Meaning is_passing_trouble{{"timeout", "econnrefused", "econnreset", "etimedout", "enotfound", "ehostunreach",
                                  "epipe", "incomplete", "file transfer"}};

// Without the test for 0, a meaning that has only words would hold for a refusal numbered 0.
bool Meaning::operator()(const Error& refusal) const
{
    return (id != 0 && refusal.id == id) || says(refusal, words);
}

// Goes by the number alone. "channel maxclient reached" without one still counts, as the table
// gives it 777.
bool is_about_channel(const Error& refusal)
{
    constexpr int first_about_channels = 768, first_after_them = 1024;
    return refusal.id >= first_about_channels && refusal.id < first_after_them;
}

bool is_empty(const Error& refusal)
{
    return refusal.id == 1281 || says(refusal, {"database empty", "empty result", "1281", "no results"});
}

bool is_empty_or_partial(const Error& refusal)
{
    return is_empty(refusal) || says(refusal, {"partial"});
}

bool is_empty_or_shortened(const Error& refusal)
{
    return is_empty(refusal) || refusal.id == 1282 || refusal.id == 795
        || says(refusal, {"sql empty", "more data", "1282", "795"});
}

// A duplicate counts as the end too. Of 1282 and 795 neither is tested here; the words have to
// tell.
bool is_end_of_list(const Error& refusal)
{
    return is_empty_or_partial(refusal) || is_duplicate(refusal)
        || says(refusal, {"sql empty", "more data", "more messages to send"});
}

// The widest of these tests: one such word is enough, so "database no modifications" counts as
// well.
bool has_nothing_to_show(const Error& refusal)
{
    return is_empty(refusal) || lacks_permission(refusal)
        || says(refusal, {"empty", "insufficient", "permission", "database"});
}

bool is_no_modification(const Error& refusal)
{
    return refusal.id == 1283 || says(refusal, {"no modifications", "1283"});
}

} // namespace orvane_yorn::link
