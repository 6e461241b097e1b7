/*
 * Answers the page's commands about a selected client or channel. The "get" commands use what the
 * tab holds; the "refresh" ones ask the server, merge the answers into the tab's rows and build
 * the record from those. Other rows may arrive during a wait, so a client is followed as a person
 * and not by number alone, and the records are read again after the last wait.
 */
#include "base/number.hpp"
#include "features/info/commands.hpp"
#include "features/info/model/channel.hpp"
#include "features/info/model/client.hpp"
#include "features/info/model/values.hpp"
#include "features/info/queries.hpp"
#include "features/info/state.hpp"
#include "session/node_ids.hpp"
#include "session/people.hpp"

namespace orvane_yorn::features::info {
namespace {

// Where a client is and whether it talks is known from elsewhere, and so are the user's own badges.
void merge_client_row(Tab& tab, const session::Person& person, Row reply)
{
    const std::int64_t client_id = session::client_now(tab, person).value_or(0);
    // `reply` is a copy, so the caller still has these properties for detailed_user_info.
    for (const char* property : {"cid", "clid", "ctid", "client_flag_talking"})
        reply.erase(property);
    if (client_id == tab.own_client_id)
        reply.erase("client_badges");
    if (Row* row = tab.clients.find(client_id))
        for (const auto& [property, value] : reply)
            (*row)[property] = value;
}

Reply select_node(const Ctx& ctx, const json& payload)
{
    if (!ctx.tab)
        return not_connected();
    return json(ctx.tab->part<TabInfo>().selected = id_text(payload, "nodeId"));
}

Task<Reply> refresh_user_info(Ctx ctx, json payload)
{
    if (!ctx.tab)
        co_return not_connected();
    Tab& tab = *ctx.tab;
    const std::string node = id_text(payload, "userId");
    const json first = shown_user(tab, node);
    if (first.is_null() || !tab.connected())
        co_return first;

    // Relies on the null check above: with a record in `first`, `node` names a client.
    const std::int64_t id = *session::tree_client(node);
    const session::Person person = session::person_with(tab, id);
    Task<Result<Row>> properties = session::client_row(tab, person, 5s);
    Task<Result<Rows>> figures = connection_figures(tab, id, 2s);
    // A failed answer becomes an empty row: merging it changes nothing, and the record is built
    // all the same.
    const Row reply = (co_await properties).value_or(Row());
    // Not after the next wait: it would undo what the server tells of the client meanwhile.
    merge_client_row(tab, person, reply);
    const double measured = model::float_of(merge_rows((co_await figures).value_or(Rows())), "connection_ping", -1);
    const std::optional<double> ping = measured >= 0 ? std::optional(measured) : std::nullopt;
    // A ping of 48.7 is stored as "49", while detailed_user_info gets it unrounded.
    if (ping) // whole: servers write a share of a second in its place
        merge_client_row(tab, person, {{"connection_ping", std::to_string(saturate(std::round(*ping)))}});

    // Read again, so that the merged properties are in it. If the client has left meanwhile,
    // `first` is the last record there is.
    const json fresh = shown_user(tab, node);
    if (!fresh.is_null() && session::client_now(tab, person).value_or(0) != id)
        co_return fresh; // somebody else has the number by now
    co_return model::detailed_user_info(fresh.is_null() ? first : fresh, reply, ping, tab);
}

Task<Reply> refresh_channel_info(Ctx ctx, json payload)
{
    const std::string node = id_text(payload, "channelId");
    // A node that is no channel gives 0 and then fails the lookup like an unknown id.
    const std::int64_t id = session::tree_channel(node).value_or(0);
    if (!ctx.tab || !ctx.tab->channels.find(id))
        co_return nullptr;
    // Merged before the next wait, during which the channel may be renamed.
    if (const Result<Row> fetched = co_await fetch_channel_info_row(ctx.tab, id))
        merge_channel_row(*ctx.tab, id, *fetched);
    co_await fetch_channel_description(ctx.tab, id);
    // Comes after both fetches, so the page gets the new row and the new description together.
    broadcast_side_info(*ctx.tab, id);
    co_return model::channel_info(ctx.tab->channels, ctx.tab->clients, node);
}

} // namespace

// Without a tab the "get" commands answer null and not an error.
const Commands panel_commands = {
    {"connection:select-node", select_node},
    {"connection:get-user-info",
     [](const Ctx& ctx, const json& payload) {
         return ctx.tab ? shown_user(*ctx.tab, id_text(payload, "userId")) : json();
     }},
    {"connection:get-channel-info",
     [](const Ctx& ctx, const json& payload) {
         const TabRef& tab = ctx.tab;
         return tab ? model::channel_info(tab->channels, tab->clients, id_text(payload, "channelId")) : json();
     }},
    {"connection:refresh-user-info", refresh_user_info},
    {"connection:refresh-channel-info", refresh_channel_info},
};

} // namespace orvane_yorn::features::info
