#include "base/text.hpp"
#include "features/errand.hpp"
#include "features/info/commands.hpp"
#include "features/info/model/channel.hpp"
#include "features/info/model/moves.hpp"
#include "features/info/queries.hpp"
#include "features/info/state.hpp"
#include "features/permissions/permissions.hpp"
#include "link/refusals.hpp"
#include "session/node_ids.hpp"

namespace orvane_yorn::features::info {
namespace {

link::Command change(std::string name, link::Parameters parameters)
{
    return {.name = std::move(name), .parameters = std::move(parameters), .is_harmless = link::is_no_modification};
}

json known_powers(Tab& tab, std::int64_t channel_id)
{
    const auto& cache = tab.part<TabInfo>().needed_powers;
    return cache.contains(channel_id) ? cache.at(channel_id) : model::needed_powers_from_rows({});
}

Task<json> fetch_powers(TabRef tab, std::int64_t channel_id)
{
    const link::Command question{.name = "channelpermlist",
                                 .parameters = {{"cid", channel_id}},
                                 .gather = {"notifychannelpermlist"},
                                 .flags = {"permsid"},
                                 .is_harmless = link::is_empty_or_partial};
    const Result<Rows> rows = co_await tab->ask(question, 10s);
    if (rows) {
        const Rows named = co_await permissions::with_permission_names(tab, *rows);
        tab->part<TabInfo>().needed_powers[channel_id] = model::needed_powers_from_rows(named);
    }
    co_return known_powers(*tab, channel_id);
}

// One at a time; a refused one doesn't stop the others.
Task<Reply> store_powers(Ctx ctx, std::int64_t channel_id, json powers)
{
    constexpr std::size_t most_named = 4;
    std::vector<std::string> failures;
    for (const auto& [key, permission] : model::needed_powers) {
        if (!member(powers, key).is_number())
            continue;
        const std::int64_t value = *integer(powers, key);
        const Result<Rows> answer = co_await ctx.ask(change("channeladdperm",
                                                            {{"cid", channel_id},
                                                             {"permsid", permission},
                                                             {"permvalue", value},
                                                             {"permnegated", "0"},
                                                             {"permskip", "0"}}));
        if (!answer && ctx.errand && ctx.errand->is_taken_back())
            co_return fail(answer.error());
        if (answer)
            ctx.tab->part<TabInfo>()
                .needed_powers.try_emplace(channel_id, known_powers(*ctx.tab, channel_id))
                .first->second[key] = value;
        else if (failures.size() < most_named)
            failures.push_back(fmt::format("{}: {}", permission, i18n::plain(answer.error(), "de")));
    }
    if (!failures.empty())
        co_return fail("error.powersIncomplete", {{"error", join(failures, "\n")}});
    co_return nullptr;
}

void take_edit(Tab& tab, std::int64_t channel_id, const link::Parameters& sent)
{
    Row properties(sent.begin(), sent.end());
    properties.erase("channel_password");
    if (properties.contains("channel_order"))
        model::apply_channel_move_order(tab.channels, channel_id, num(properties, "channel_order"));
    merge_channel_row(tab, channel_id, properties);
    tab.snapshot();
}

// "" stands for none, which the server calls 0.
std::optional<std::int64_t> channel_or_none(const json& payload, std::string_view name)
{
    const std::string node = text(payload, name);
    return node.empty() ? 0 : session::tree_channel(node);
}

Task<Reply> channel_move(Ctx ctx, model::Move move)
{
    return exec(ctx, change("channelmove", {{"cid", move.channel}, {"cpid", move.parent}, {"order", move.order}}));
}

std::int64_t created_channel(const Rows& answer)
{
    for (const Row& row : answer)
        if (num(row, "cid") > 0)
            return num(row, "cid");
    return 0;
}

Task<Reply> get_channel_edit_details(Ctx ctx, json payload)
{
    if (!ctx.tab)
        co_return not_connected();
    Tab& tab = *ctx.tab;
    const std::string node = id_text(payload, "channelId");
    const std::optional<std::int64_t> id = session::tree_channel(node);
    if (!id)
        co_return fail("error.invalid", {{"detail", "Ungültiger Channel"}});
    const Row mirrored = tab.channels[*id];
    if (!mirrored.empty() && !payload.is_string() && !boolean(payload, "refresh"))
        co_return model::channel_edit_details(tab.channels, node, mirrored, mirrored, known_powers(tab, *id),
                                              arg(mirrored, "channel_description"));

    const Result<Row> fetched = co_await fetch_channel_info_row(ctx.tab, *id);
    if (fetched && !fetched->empty())
        merge_channel_row(tab, *id, *fetched);
    const Row row = merge_rows({mirrored, fetched.value_or(Row())});
    if (mirrored.empty() && !row.contains("channel_name"))
        co_return fetched ? fail("error.channelNotLoaded") : fail(fetched.error());
    const json powers = co_await fetch_powers(ctx.tab, *id);
    std::string description = co_await fetch_channel_description(ctx.tab, *id);
    // The tab's row has the newest text, also when the server has just emptied it.
    if (description.empty() && !tab.channels.find(*id))
        description = arg(row, "channel_description");
    co_return model::channel_edit_details(tab.channels, node, row, mirrored, powers, description);
}

Task<Reply> edit_channel(Ctx ctx, json payload)
{
    const std::int64_t id = CO_TRY(connected_channel(ctx, payload));
    link::Parameters properties = CO_TRY(model::channel_property_params(payload, "channeledit"));
    if (!properties.empty()) {
        properties.emplace(properties.begin(), "cid", id);
        if (Reply edited = co_await exec(ctx, change("channeledit", properties)); !edited)
            co_return edited;
    }
    take_edit(*ctx.tab, id, properties);
    if (Reply stored = co_await store_powers(ctx, id, member(payload, "neededPowers")); !stored)
        co_return stored;
    ctx.tab->queue_sound("channel.edited.self");
    ctx.tab->log(ctx.tab->t("event.channelSaved"));
    co_return nullptr;
}

Task<Reply> create_channel(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    const std::optional<std::int64_t> parent = channel_or_none(payload, "parentChannelId");
    if (!parent)
        co_return fail("error.invalid", {{"detail", "Ungültiger Parent-Channel"}});
    link::Parameters properties = CO_TRY(model::channel_property_params(payload, "channelcreate"));
    properties.emplace(properties.begin(), "cpid", *parent);
    const link::Parameters by_me = {{"invokerid", ctx.tab->own_client_id}};
    const Rows answer = CO_TRY(co_await ctx.ask(
        {.name = "channelcreate", .parameters = properties, .gather = {"notifychannelcreated"}, .about = by_me}));

    json powers = json::object();
    for (const auto& [key, permission] : model::needed_powers)
        if (const json& value = member(member(payload, "neededPowers"), key); value.is_number() && value > 0)
            powers[key] = value;
    const std::int64_t id = created_channel(answer);
    if (id == 0 && !powers.empty())
        co_return fail("error.powersIncomplete", {{"error", Error{"error.newChannelNotNamed"}}});
    co_return co_await store_powers(ctx, id, powers);
}

Task<Reply> move_channel(Ctx ctx, json payload)
{
    const std::int64_t id = CO_TRY(connected_channel(ctx, payload));
    const auto parent = channel_or_none(payload, "parentChannelId"),
               order = channel_or_none(payload, "orderAfterChannelId");
    if (!parent || !order)
        co_return fail("error.invalid",
                       {{"detail", parent ? "Ungültiger Order-Channel" : "Ungültiger Parent-Channel"}});
    co_return co_await channel_move(ctx, {id, *parent, *order});
}

Task<Reply> move_channels(Ctx ctx, json payload)
{
    if (!ctx.tab)
        co_return not_connected();
    std::vector<std::string> nodes;
    if (const json& selection = member(payload, "channelIds"); selection.is_array())
        for (const json& node : selection)
            nodes.push_back(text(node, bare));
    const auto plan = CO_TRY(
        model::plan_move_channels(ctx.tab->channels, nodes, text(payload, "targetChannelId"), text(payload, "mode")));
    for (const model::Move& move : plan)
        if (Reply moved = co_await channel_move(ctx, move); !moved)
            co_return moved;
    co_return nullptr;
}

} // namespace

const Commands channel_commands = {
    {"connection:get-channel-edit-details", get_channel_edit_details},
    {"connection:edit-channel", edit_channel},
    {"connection:create-channel", create_channel},
    {"connection:move-channel", move_channel},
    {"connection:move-channels", move_channels},
};

} // namespace orvane_yorn::features::info
