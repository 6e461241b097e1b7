// Bans, and those whom they keep out.
#include "base/text.hpp"
#include "identity/identity.hpp"
#include "standin/world_commands.hpp"

#include <fmt/format.h>
#include <regex>

namespace orvane_yorn::standin {
namespace {

using std::to_string;

// is_meant compares its loop pointer with kinds[0], so "name" has to stay first: it is the one
// kind that is a pattern. Any other kind added here also needs an entry in is_meant's traits, or
// at() throws there for a ban that sets it.
const std::array kinds = {"name", "uid", "ip", "hwid"};

// Each of the ban's kinds has to fit.
bool is_meant(const Row& ban, const Client& client, const std::string& nickname)
{
    // There is no "name" among the traits, since a nickname is searched by pattern and not
    // compared. The conditional below keeps at() from being asked for it.
    const std::map<std::string_view, std::string> traits = {{"uid", arg(client.row, "client_unique_identifier")},
                                                            {"ip", address_of(client)},
                                                            {"hwid", computer_of(client)}};
    // A kind that the ban leaves empty is passed over, so a ban with nothing but a "uid" ignores
    // name, address and computer. The pattern may match anywhere in the nickname: "ann" fits
    // "joanna". A pattern that is no valid regex makes the whole ban fit nobody.
    for (const char* kind : kinds) {
        const std::string& wanted = arg(ban, kind);
        try {
            if (!wanted.empty()
                && (kind == kinds[0] ? !std::regex_search(nickname, std::regex(wanted)) : traits.at(kind) != wanted))
                return false;
        } catch (const std::regex_error&) {
            return false;
        }
    }
    return true;
}

// Takes the ban by value, because the id, reason and times are filled in here for both add and
// ban_client. Nothing is stored, and no id is taken, before both checks have passed.
Result<> add_ban(const Request& request, Row ban)
{
    Records& records = request.world.records;
    // Only the four kinds decide whether two bans are the same. Reason, duration and
    // "lastnickname" may differ and it is still a duplicate.
    auto is_same = [&](const auto& entry) {
        return std::ranges::all_of(kinds, [&](auto kind) { return arg(entry.second, kind) == arg(ban, kind); });
    };
    // A ban without any kind would pass each test in is_meant and so keep everybody out.
    if (std::ranges::all_of(kinds, [&](auto kind) { return arg(ban, kind).empty(); }))
        return fail(verbatim("invalid parameter", 1538));
    if (std::ranges::any_of(records.bans, is_same))
        return fail(verbatim("database duplicate entry", 1282));
    const int id = records.next("ban");
    ban["banid"] = to_string(id);
    ban["reason"] = arg(request.row, "banreason");
    // In seconds, like the duration, since meet_ban adds the two. A duration of 0 is one that does
    // not run out.
    ban["created"] = to_string(request.world.clock_ms() / 1000);
    ban["duration"] = to_string(request.number("time"));
    records.bans[id] = with(ban, request.invoker());
    write_log(request.world, "BanAdded", request.invoker(), {{"banid", to_string(id)}});
    return {};
}

Result<> add(const Request& request)
{
    // Copies just the kinds, so that other properties of the command do not get into the stored
    // ban.
    Row ban;
    for (const char* kind : kinds)
        ban[kind] = arg(request.row, kind);
    return add_ban(request, ban);
}

Result<> ban_client(const Request& request)
{
    World& world = request.world;
    // The "clid" in this command's entry of ban_commands makes carry_out refuse unknown clients
    // first, so at() finds one here.
    const Client& client = world.clients.at(request.number("clid"));
    // One who is banned already still has to go.
    std::ignore = add_ban(
        request,
        {{"uid", arg(client.row, "client_unique_identifier")}, {"lastnickname", arg(client.row, "client_nickname")}});
    const Row why = {{"reasonmsg", arg(request.row, "banreason")}, {"bantime", to_string(request.number("time"))}};
    // Comes last, because the ban above is made from the client's own row.
    world.remove(client.id, Reason::Ban, with(request.invoker(), why));
    return {};
}

Result<> lift(const Request& request)
{
    // Erasing and testing in one step: a count of 0 means that there was no such ban, and then
    // nothing is logged.
    if (request.world.records.bans.erase(request.number("banid")) == 0)
        return fail(verbatim("invalid ban id", 1281));
    // The list of those whom the ban kept out is stored apart under the same id, so it has to be
    // erased separately.
    request.world.records.rejected.erase(request.number("banid"));
    write_log(request.world, "BanDeleted", request.invoker(), {{"banid", arg(request.row, "banid")}});
    return {};
}

Result<> list_bans(const Request& request)
{
    Rows rows;
    for (const auto& [id, ban] : request.world.records.bans)
        rows.push_back(ban);
    return list(request, "notifybanlist", rows);
}

Result<> list_rejected(const Request& request)
{
    const Rows& all = request.world.records.rejected[request.number("banid")];
    // Both numbers are clamped, so the range stays within the list: of 5 entries, offset 3 and
    // limit 10 give first 3 and count 2. A negative number turns into a huge one when converted,
    // so such an offset gives an empty range and such a limit gives the whole rest.
    const std::size_t first = std::min<std::size_t>(request.number("offset"), all.size());
    const std::size_t count = std::min<std::size_t>(request.number("limit"), all.size() - first);
    return list(request, "notifybantriggerlist", Rows(all.begin() + first, all.begin() + first + count));
}

} // namespace

std::string address_of(const Client& client)
{
    // An address that belongs to nobody, from those that are kept for examples.
    const std::int64_t number = num(client.row, "client_database_id");
    return client.seat ? "127.0.0.1" : fmt::format("192.0.2.{}", 1 + number % 250);
}

std::string computer_of(const Client& client)
{
    // Derived from the unique identifier alone, so a client has the same computer at each visit
    // and a "hwid" ban fits it again.
    return identity::unique_id("computer of " + arg(client.row, "client_unique_identifier"));
}

// Answers a copy of the first ban that fits, or nothing. It also changes the records: bans that
// have run out are dropped, and the rejected client is noted under the ban's id.
std::optional<Row> meet_ban(World& world, const Client& client, const std::string& nickname)
{
    auto& bans = world.records.bans;
    const std::int64_t now = world.clock_ms() / 1000;
    // Done before the search, so that an expired ban keeps nobody out. One created at 1000 with
    // duration 60 still holds at 1059 and is gone at 1060.
    std::erase_if(bans, [&](const auto& entry) {
        const std::int64_t duration = num(entry.second, "duration");
        return duration > 0 && num(entry.second, "created") + duration <= now;
    });
    for (const auto& [id, ban] : bans) {
        if (!is_meant(ban, client, nickname))
            continue;
        // Only the ban that is answered gets an entry, even if later ones would fit too.
        world.records.rejected[id].push_back({{"client_nickname", nickname},
                                              {"client_unique_identifier", arg(client.row, "client_unique_identifier")},
                                              {"client_hardware_identifier", computer_of(client)},
                                              {"connection_client_ip", address_of(client)},
                                              {"timestamp", to_string(now)}});
        return ban;
    }
    return {};
}

const std::vector<Known> ban_commands = {
    {"banadd", add, {}, "b_client_ban_create"},
    {"banclient", ban_client, {"clid"}, "b_client_ban_create"},
    {"bandel", lift, {}, "b_client_ban_delete"},
    {"banlist", list_bans, {}, "b_client_ban_list"},
    {"bantriggerlist", list_rejected, {}, "b_client_ban_list"},
};

} // namespace orvane_yorn::standin
