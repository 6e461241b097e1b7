#include "features/permissions/members.hpp"

#include "features/exec.hpp"
#include "link/refusals.hpp"

namespace orvane_yorn::features::permissions {
namespace {

json member_of_group(const Row& row)
{
    json record = {{"clientDatabaseId", num(row, "cldbid")}};
    if (const std::string& unique_id = arg(row, "cluid"); !unique_id.empty())
        record["uniqueId"] = unique_id;
    for (const char* name : {"client_nickname", "name"})
        if (!arg(row, name).empty() && !record.contains("nickname"))
            record["nickname"] = arg(row, name);
    return record;
}

Task<Reply> change_member(Ctx ctx, json payload, std::string command)
{
    const Result<std::int64_t> group = positive(payload, "groupId"), client = positive(payload, "clientDatabaseId");
    if (!group || !client)
        co_return fail((group ? client : group).error());
    const link::Parameters who = {{"sgid", std::to_string(*group)}, {"cldbid", std::to_string(*client)}};
    co_return co_await exec(ctx, {command, who});
}

Task<Reply> list_members(Ctx ctx, json payload)
{
    const std::int64_t id = CO_TRY(positive(payload, "groupId"));
    link::Command question{.name = "servergroupclientlist",
                           .parameters = {{"sgid", std::to_string(id)}},
                           .flags = {"names"},
                           .is_harmless = link::is_empty_or_shortened};
    Result<Rows> rows = co_await ctx.collect(question, {.identity = {"cldbid"}});
    // Some servers don't know the flag.
    if (!rows && rows.error().id != link::missing_permission && ctx.connected_tab()) {
        question.flags.clear();
        rows = co_await ctx.collect(question, {.identity = {"cldbid"}});
    }
    if (!rows)
        co_return fail(rows.error());
    json members = json::array();
    for (const Row& row : *rows)
        if (num(row, "cldbid") > 0)
            members.push_back(member_of_group(row));
    co_return members;
}

Task<Reply> add_member(Ctx ctx, json payload)
{
    return change_member(ctx, std::move(payload), "servergroupaddclient");
}

Task<Reply> remove_member(Ctx ctx, json payload)
{
    return change_member(ctx, std::move(payload), "servergroupdelclient");
}

} // namespace

const Commands member_commands = {
    {"permissions:list-group-clients", list_members},
    {"permissions:add-group-client", add_member},
    {"permissions:remove-group-client", remove_member},
};

} // namespace orvane_yorn::features::permissions
