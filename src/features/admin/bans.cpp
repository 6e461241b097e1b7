#include "base/system.hpp"
#include "base/text.hpp"
#include "features/admin/commands.hpp"
#include "features/app.hpp"
#include "link/refusals.hpp"

namespace orvane_yorn::features::admin {
namespace {

constexpr std::array kinds = {"name", "uid", "ip", "hwid"};

json ban(const Row& row)
{
    const std::int64_t id = num(either(row, "banid", "ban_id"), -1);
    if (id < 0)
        return nullptr;
    json entry = {{"banId", id},
                  {"reason", either(row, "reason", "banreason")},
                  {"durationSeconds", leading_num(either(row, "duration", "time"))}};
    for (const char* kind : kinds)
        add_known(entry, {{kind, arg(row, kind)}});
    add_known(entry,
              {{"invokerName", arg(row, "invokername")},
               {"invokerUid", arg(row, "invokeruid")},
               {"created", leading_num(row, "created")}});
    return entry;
}

json trigger(const Row& row)
{
    return {{"nickname", arg(row, "client_nickname")},
            {"uniqueId", arg(row, "client_unique_identifier")},
            {"hardwareId", arg(row, "client_hardware_identifier")},
            {"ip", arg(row, "connection_client_ip")},
            {"timestamp", leading_num(row, "timestamp")}};
}

Result<link::Parameters> described(const json& payload)
{
    link::Parameters pairs;
    for (const char* kind : kinds)
        if (std::string value = trimmed(text(payload, kind)); !value.empty())
            pairs.emplace_back(kind, std::move(value));
    if (pairs.empty())
        return fail("error.banNeedsTarget");
    if (std::string reason = trimmed(text(payload, "reason")); !reason.empty())
        pairs.emplace_back("banreason", std::move(reason));
    pairs.emplace_back("time", ban_seconds(payload));
    return pairs;
}

Task<Reply> put(Ctx ctx, json payload)
{
    return exec(ctx, "banadd", described(payload), ctx.app->t("event.banAdded"));
}

Task<Reply> lift(Ctx ctx, std::int64_t id)
{
    return remove(ctx, "bandel", link::Parameters{{"banid", id}}, ctx.app->t("event.banRemoved", {{"id", id}}));
}

bool is_about_same(const json& entry, const json& payload)
{
    return std::ranges::all_of(
        kinds, [&](const char* kind) { return trimmed(text(entry, kind)) == trimmed(text(payload, kind)); });
}

// Whether the list has a ban that says just what the payload says.
bool has_same(const json& bans, const json& payload)
{
    return std::ranges::any_of(bans, [&](const json& entry) {
        return entry["durationSeconds"] == ban_seconds(payload)
            && trimmed(text(entry, "reason")) == trimmed(text(payload, "reason")) && is_about_same(entry, payload);
    });
}

// A ban lasts from when it is added. One whose duration isn't changed ends when the old one would have.
json with_time_left(json payload, const json& old)
{
    const std::int64_t duration = ban_seconds(old), created = integer(old, "created").value_or(0);
    const std::int64_t left = created + duration - now_ms() / 1000;
    if (ban_seconds(payload) == duration && left > 0 && left < duration)
        payload["durationSeconds"] = left;
    return payload;
}

std::set<json> ids_of(const json& bans)
{
    std::set<json> ids;
    for (const json& entry : bans)
        ids.insert(entry["banId"]);
    return ids;
}

// The one that the user saw; another may have its number by now.
Result<json> find_meant(const json& bans, const json& payload)
{
    const std::int64_t id = TRY(not_negative(payload, "banId"));
    for (const json& entry : bans)
        if (entry["banId"] == id && (!payload.contains("created") || member(entry, "created") == payload["created"]))
            return entry;
    return fail("error.banGone");
}

// The server takes no second ban of the same person, so the old one has to go first. It comes back if the new one
// fails.
Task<Reply> renew(Ctx ctx, json old, json payload)
{
    CO_TRY(co_await lift(ctx, integer(old, "banId").value_or(0)));
    Reply added = co_await put(ctx, payload);
    if (!added)
        if (Reply restored = co_await put(ctx, with_time_left(old, old)); !restored)
            co_return fail("error.banNotRestored", {{"error", added.error()}, {"error2", restored.error()}});
    co_return added;
}

Task<Reply> list_bans(Ctx ctx)
{
    return list(ctx, {.name = "banlist", .identity = {"banid", "ban_id"}}, ban);
}

Task<Reply> list_ban_triggers(Ctx ctx, json payload)
{
    link::Parameters which = CO_TRY(parameters(payload, {{"banId", id_or_0, "banid"}}));
    const std::int64_t offset = integer(payload, "offset").value_or(0), limit = integer(payload, "limit").value_or(100);
    which.emplace_back("offset", std::max<std::int64_t>(offset, 0));
    which.emplace_back("limit", std::clamp<std::int64_t>(limit, 1, 500));
    co_return co_await list(ctx, {"bantriggerlist", which}, trigger);
}

Task<Reply> add_ban(Ctx ctx, json payload)
{
    CO_TRY(co_await spare_user(ctx, payload, trimmed(text(payload, "ip"))));
    co_return co_await put(ctx, payload);
}

Task<Reply> delete_ban(Ctx ctx, json payload)
{
    const std::int64_t old = CO_TRY(not_negative(payload, "banId"));
    if (payload.contains("created"))
        if (const Reply bans = co_await list_bans(ctx); bans && ids_of(*bans).contains(old))
            CO_TRY(find_meant(*bans, payload));
    co_return co_await lift(ctx, old);
}

// No command changes a ban. So the old one goes only when the list shows that the new one is there.
Task<Reply> edit_ban(Ctx ctx, json payload)
{
    const std::int64_t old = CO_TRY(not_negative(payload, "banId"));
    CO_TRY(co_await spare_user(ctx, payload, trimmed(text(payload, "ip"))));
    const json before = CO_TRY(co_await list_bans(ctx));
    const json edited = CO_TRY(find_meant(before, payload)); // without it the person would be banned anew
    const json wanted = with_time_left(payload, edited);
    if (Reply added = co_await put(ctx, wanted); !added) {
        if (!link::is_duplicate(added.error()))
            co_return added;
        if (has_same(before, payload))
            co_return nullptr;
        co_return is_about_same(edited, payload) ? co_await renew(ctx, edited, wanted) : added;
    }
    const json after = CO_TRY(co_await list_bans(ctx));
    const std::set<json> known = ids_of(before), now = ids_of(after);
    const bool is_new = std::ranges::any_of(now, [&](const json& id) { return !known.contains(id); });
    if (!is_new || !now.contains(old))
        co_return nullptr;
    Reply lifted = co_await lift(ctx, old);
    // Whoever may not lift another's ban may lift their own: else both would stand.
    if (!lifted)
        for (const json& entry : after)
            if (!known.contains(entry["banId"]) && is_about_same(entry, wanted))
                std::ignore = co_await lift(ctx, entry["banId"]);
    co_return lifted;
}

} // namespace

std::int64_t ban_seconds(const json& payload)
{
    return std::max<std::int64_t>(integer(payload, "durationSeconds").value_or(0), 0);
}

const Commands ban_commands = {
    {"connection:list-bans", list_bans},   {"connection:list-ban-triggers", list_ban_triggers},
    {"connection:add-ban", add_ban},       {"connection:edit-ban", edit_ban},
    {"connection:delete-ban", delete_ban},
};

} // namespace orvane_yorn::features::admin
