/*
 * Lists, adds and removes the members of a server group: each command has its ids checked by
 * positive before it asks the server, and list_members turns the rows of the answer into page
 * records through member_of_group.
 */
#include "features/permissions/commands.hpp"

#include "link/refusals.hpp"

// Who is in a server group.
namespace orvane_yorn::features::permissions {
namespace {

// A row without a positive cldbid gives null instead of a record. When client_nickname is empty,
// the row's "name" stands in for it.
json member_of_group(const Row& row)
{
    if (num(row, "cldbid") <= 0)
        return nullptr;
    json record = {{"clientDatabaseId", num(row, "cldbid")}};
    const std::string& nickname = arg(row, "client_nickname");
    add_known(record, {{"uniqueId", arg(row, "cluid")}, {"nickname", nickname.empty() ? arg(row, "name") : nickname}});
    return record;
}

// Adding and removing differ only in the command's name. It comes by value, since the coroutine
// may still need it after the lambda that called it has returned.
Task<Reply> change_member(Ctx ctx, json payload, std::string command)
{
    const std::int64_t group = CO_TRY(positive(payload, "groupId"));
    const std::int64_t client = CO_TRY(positive(payload, "clientDatabaseId"));
    const link::Parameters who = {{"sgid", group}, {"cldbid", client}};
    co_return co_await exec(ctx, {command, who});
}

Task<Reply> list_members(Ctx ctx, json payload)
{
    const std::int64_t id = CO_TRY(positive(payload, "groupId"));
    link::Command question{.name = "servergroupclientlist",
                           .parameters = {{"sgid", id}},
                           .flags = {"names"},
                           .is_harmless = link::is_empty_or_shortened,
                           .identity = {"cldbid"}};
    Result<Rows> rows = co_await ctx.ask(question);
    // Some servers don't know the flag.
    if (!rows && rows.error().id != link::missing_permission && ctx.connected_tab()) {
        // Any error but a missing permission gets a second try with the same sgid, as long as the
        // tab is connected. The second result replaces the first, so its error is the one that the
        // page gets.
        question.flags.clear();
        rows = co_await ctx.ask(question);
    }
    co_return list_of(CO_TRY(rows), member_of_group);
}

} // namespace

const Commands member_commands = {
    {"permissions:list-group-clients", list_members},
    {"permissions:add-group-client",
     [](Ctx ctx, json payload) { return change_member(ctx, std::move(payload), "servergroupaddclient"); }},
    {"permissions:remove-group-client",
     [](Ctx ctx, json payload) { return change_member(ctx, std::move(payload), "servergroupdelclient"); }},
};

} // namespace orvane_yorn::features::permissions
