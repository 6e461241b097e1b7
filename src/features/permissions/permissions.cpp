/*
 * Answers the page about the list of permissions, the user's own values and database ids, and
 * gathers what the server tells in between. on_row looks up each row's command in handlers, whose
 * functions write own values, names and groups into the tab's state. The commands read that same
 * state, and wait for learn_permissions where it has to be filled first. initserver empties it, so
 * that numbers and names of the server before don't stay behind. The feature at the end ties these
 * commands together with those for groups, members and values.
 */
#include "features/permissions/permissions.hpp"

#include "base/either.hpp"
#include "features/app.hpp"
#include "features/permissions/catalog.hpp"
#include "features/permissions/commands.hpp"
#include "features/permissions/state.hpp"
#include "session/kept.hpp"
#include "session/people.hpp"

namespace orvane_yorn::features::permissions {
namespace {

// There are three answers, in this order: the tab's own catalog, a stored one while the tab's own
// is asked for in the background, and, with nothing stored, whatever the wait for the server
// brings. Only the last way needs a connected tab.
Task<Reply> get_catalog(Ctx ctx)
{
    if (!ctx.tab)
        co_return not_connected();
    const Learnt& learnt = ctx.tab->part<TabPermissions>().learnt;
    if (!member(learnt.catalog, "permissions").empty())
        co_return learnt.catalog;
    // Another server's has nearly the same permissions. The page hears when the right one is there, and keeps this one
    // when the server names none.
    if (json stored = stored_catalog(ctx.app->store); !stored.is_null()) {
        ctx.tab->tasks.spawn(learn_permissions(ctx.tab));
        stored["isForeign"] = true;
        co_return stored;
    }
    CO_TRY(ctx.connected_tab());
    co_await learn_permissions(ctx.tab);
    // learn_permissions returns no result, so a catalog that is still null is the sign that it
    // failed. The refusal may come from an earlier attempt, as the server isn't asked again for a
    // minute.
    if (learnt.catalog.is_null())
        co_return fail(learnt.refusal);
    co_return learnt.catalog;
}

Task<Reply> get_own(Ctx ctx)
{
    if (!ctx.tab)
        co_return json{{"known", false}, {"values", json::object()}};
    // The names have to be there first: own_values leaves out each number that has no name, and an
    // empty result is told as not known.
    co_await learn_permissions(ctx.tab);
    // Values whose permissions nobody can name would look like a refusal of everything.
    const auto values = ctx.tab->part<TabPermissions>().learnt.own_values();
    co_return json{{"known", !values.empty()}, {"values", values}};
}

Task<Reply> resolve_client_database_id(Ctx ctx, json payload)
{
    if (!ctx.tab)
        co_return not_connected();
    // A missing or negative clientId becomes 0, which client_database_id takes as not known.
    const std::int64_t id = CO_TRY(co_await client_database_id(
        ctx.tab, std::max<std::int64_t>(integer(payload, "clientId").value_or(0), 0), text(payload, "uniqueId")));
    co_return json{{"clientDatabaseId", id}};
}

// A value is kept by its number and, if the row has a name, by that too. Rows without a positive
// permid are dropped, so nothing gets in under 0; own_value relies on that when it has no number.
void take_own_value(Tab& tab, const Row& row)
{
    const std::int64_t id = num(row, "permid");
    if (id <= 0)
        return;
    Learnt& learnt = tab.part<TabPermissions>().learnt;
    const std::int64_t value = leading_num(either(row, "permvalue", "value"));
    if (has_room(learnt.own, id))
        learnt.own[id] = value;
    const std::string& name = arg(row, "permsid");
    if (!name.empty() && name.size() <= longest_name && has_room(learnt.own_by_name, name))
        learnt.own_by_name[name] = value;
    tell_own_changed(tab);
}

// Who was refused the list of permissions may see it as a member of another group.
void enter_group(Tab& tab, const Row& row)
{
    // This only ends the pause after a refusal. The server is asked again when somebody next calls
    // learn_permissions.
    if (num(row, "clid") == tab.own_client_id)
        tab.part<TabPermissions>().learnt.silent_until = Loop::Time::min();
}

void take_name(Tab& tab, const Row& row)
{
    const std::int64_t id = num(either(row, "permid", "id"));
    const std::string& name = either(row, "permname", "name");
    if (id > 0 && !name.empty())
        tab.part<TabPermissions>().learnt.names.learn(id, name);
}

void server_started(Tab& tab, const Row&)
{
    // The new state is assigned in place, because get_catalog and learn_permissions hold
    // references to the old one across their waits.
    tab.part<TabPermissions>().learnt = {};
    tab.part<session::Kept>().by_feature["permissions"] = [](Tab& it) {
        // Counts the fixed size of each group and the length of its name, not what the map itself
        // takes up.
        std::size_t bytes = 0;
        for (const auto& [id, group] : it.part<TabPermissions>().learnt.groups)
            bytes += sizeof group + group.name.size();
        return bytes;
    };
}

const std::map<std::string_view, void (*)(Tab&, const Row&)> handlers = {
    {"initserver", server_started},
    {"notifyservergrouplist", [](Tab& tab, const Row& row) { note_group(tab, server_family, row); }},
    {"servergrouplist", [](Tab& tab, const Row& row) { note_group(tab, server_family, row); }},
    {"notifychannelgrouplist", [](Tab& tab, const Row& row) { note_group(tab, channel_family, row); }},
    {"channelgrouplist", [](Tab& tab, const Row& row) { note_group(tab, channel_family, row); }},
    {"notifypermissionlist", take_name},
    {"permissionlist", take_name},
    {"notifyclientneededpermissions", take_own_value},
    {"notifyservergroupclientadded", enter_group},
};

void on_row(Tab& tab, const codec::ParsedCommand& item)
{
    // Rows of commands without a handler are passed over.
    if (const auto handler = handlers.find(item.name); handler != handlers.end())
        handler->second(tab, item.row);
}

void start(App& app)
{
    // Gives others a permission's name by its number, or "" if this tab hasn't learnt it.
    app.directory.hooks.permission_name = [](Tab& tab, std::int64_t id) {
        return tab.part<TabPermissions>().learnt.names.of(id);
    };
}

// The first row decides, and in it the first of these properties that it has.
std::int64_t database_id_in(const Row& row)
{
    return num(either(row, "client_database_id", "cldbid"));
}

} // namespace

// Tries the client's row, then the server's lookup by unique id, then the tab's own table of
// clients. A source that fails or has no positive number just leads on to the next one, so the
// caller hears of a single error, and only after the last.
Task<Result<std::int64_t>> client_database_id(TabRef tab, std::int64_t client_id, std::string unique_id)
{
    const session::Person person = unique_id.empty() ? session::person_with(*tab, client_id)
                                                     : session::Person{.client_id = client_id, .unique_id = unique_id};
    if (const Result<Row> row = co_await session::client_row(*tab, person); row && database_id_in(*row) > 0)
        co_return database_id_in(*row);
    // This lookup goes by unique id alone, so without one it is skipped.
    if (!unique_id.empty()) {
        const Result<Rows> rows = co_await tab->ask({.name = "clientgetdbidfromuid",
                                                     .parameters = {{"cluid", unique_id}},
                                                     .gather = {"notifyclientdbidfromuid"}});
        if (rows && !rows->empty() && num(rows->front(), "cldbid") > 0)
            co_return num(rows->front(), "cldbid");
    }
    const std::int64_t now = session::client_now(*tab, person).value_or(0);
    if (const std::int64_t id = num(tab->clients[now], "client_database_id"); id > 0)
        co_return id;
    co_return fail("error.databaseIdUnknown");
}

const Commands commands = {
    {"permissions:get-catalog", get_catalog},
    {"permissions:get-own", get_own},
    {"permissions:resolve-client-database-id", resolve_client_database_id},
};

const Feature feature = {
    .name = "permissions",
    .commands = {&commands, &group_commands, &member_commands, &value_commands},
    .on_row = on_row,
    .start = start,
};

} // namespace orvane_yorn::features::permissions
