/*
 * Answers which permissions a client has in a channel, with one permoverview question whose rows
 * overview_entry turns into json.
 */
#include "base/text.hpp"
#include "features/admin/commands.hpp"

namespace orvane_yorn::features::admin {
namespace {

json overview_entry(const Row& row)
{
    // With this bit the number means the right to give the permission to others.
    constexpr std::int64_t grant = 0x8000;
    // 32778, which is 0x800A, gives permissionId 10 with granted true; plain 10 gives the same id
    // with granted false.
    const std::int64_t permission = num(row, "p");
    return {{"type", leading_num(row, "t")},
            {"id1", num(row, "id1")},
            {"id2", num(row, "id2")},
            {"permissionId", permission & ~grant},
            {"granted", (permission & grant) != 0},
            {"value", json_number(parse_decimal(trim(arg(row, "v"))).value_or(0))},
            {"negated", flag(row, "n")},
            {"skip", flag(row, "s")}};
}

Task<Reply> get_permission_overview(Ctx ctx, json payload)
{
    link::Parameters whose = CO_TRY(parameters(payload, {{"clientDatabaseId", id, "cldbid"}}));
    // A missing or negative channelId is sent as 0. The client's id, by contrast, must be at least
    // 1, or the request has already failed above.
    whose.emplace_back("cid", std::max<std::int64_t>(integer(payload, "channelId").value_or(0), 0));
    co_return co_await list(ctx, {"permoverview", whose}, overview_entry);
}

} // namespace

const Commands permission_overview_commands = {{"connection:get-permission-overview", get_permission_overview}};

} // namespace orvane_yorn::features::admin
