/*
 * Keeps the information panel up to date with what a server sends. on_row gets one parsed row at a
 * time and picks a handler by the command's name; the handlers correct what the tab has stored,
 * tell the page what changed, or both. What they remember lives in parts of the tab, so tabs don't
 * mix. A channel description that a notification lacks is fetched in a task of its own.
 */
#include "base/text.hpp"
#include "features/info/commands.hpp"
#include "features/info/model/values.hpp"
#include "features/info/queries.hpp"
#include "features/info/state.hpp"
#include "session/kept.hpp"
#include "session/node_ids.hpp"

namespace orvane_yorn::features::info {
namespace {

struct DescriptionFetches {
    std::set<std::int64_t> under_way; // the channels' ids
};

void server_started(Tab& tab, const Row& row)
{
    // The reset comes first, so that it can't undo what patch_server_props does with this row.
    tab.part<TabInfo>() = {};
    tab.part<session::Kept>().by_feature["info"] = [](Tab& it) { return bytes_of(it.part<TabInfo>().variables); };
    patch_server_props(tab, row);
}

void client_arrived(Tab& tab, const Row& row)
{
    broadcast_coming_and_going(tab, num(either(row, "ctid", "cid")));
    broadcast_user_if_selected(tab, num(row, "clid"));
}

void client_left(Tab& tab, const Row& row)
{
    tab.part<TabInfo>().client_connections.erase(num(row, "clid")); // the next client may get this id
    broadcast_coming_and_going(tab, num(row, "cfid"));
}

void channel_changed(Tab& tab, const Row& row)
{
    broadcast_side_info(tab, num(row, "cid"));
}

Task<> show_new_description(TabRef tab, std::int64_t channel_id)
{
    // The answer may be the same notification again.
    auto& under_way = tab->part<DescriptionFetches>().under_way;
    // A second notification for a channel whose fetch still runs ends here; otherwise the answer
    // could start a fetch, whose answer would start the next.
    if (!under_way.insert(channel_id).second)
        co_return;
    co_await fetch_channel_description(tab, channel_id);
    under_way.erase(channel_id);
    broadcast_side_info(*tab, channel_id);
}

void description_changed(Tab& tab, const Row& row)
{
    const std::int64_t id = num(row, "cid");
    // For a channel that the tab doesn't know, nothing is stored or fetched. A description in the
    // row is stored at once; without one the server is asked if the channel is the selected one.
    Row* channel = tab.channels.find(id);
    if (channel && row.contains("channel_description"))
        (*channel)["channel_description"] = arg(row, "channel_description");
    else if (channel && session::tree_channel(tab.part<TabInfo>().selected) == id)
        tab.tasks.spawn(show_new_description(tab.shared_from_this(), id));
    // Doesn't wait for the fetch; show_new_description sends another when that is done.
    broadcast_side_info(tab, id);
}

void private_chat_status(Tab& tab, const Row& row, std::string_view status)
{
    const std::int64_t id = num(row, "clid");
    if (id < 1 || id == tab.own_client_id)
        return;
    const Row& client = tab.clients[id];
    const std::string nickname = trimmed(arg(client, "client_nickname"));
    const std::string& unique_id = row.contains("cluid") ? arg(row, "cluid") : arg(client, "client_unique_identifier");
    // The name in the client's row goes before the one in the notification; with neither the page
    // gets "Unbekannt".
    tab.emit_own("connection:on-private-chat-status",
                 {{"clientId", id},
                  {"nickname", model::or_unknown(nickname.empty() ? trimmed(arg(row, "clname")) : nickname)},
                  {"status", status},
                  {"uniqueId", trim(unique_id)}});
}

// Whoever asked for it, an answer about a channel is news for its row.
void reply_arrived(Tab& tab, const Row& row)
{
    // Recognised by its properties: one name with "channel_" in front is enough, and `cid` tells
    // which row takes them.
    if (std::ranges::any_of(row, [](const auto& entry) { return entry.first.starts_with("channel_"); }))
        merge_channel_row(tab, num(row, "cid"), row);
}

const std::map<std::string_view, void (*)(Tab&, const Row&)> handlers = {
    {"initserver", server_started},
    {"notifyserveredited", patch_server_props},
    {"notifyserverupdated", patch_server_props},
    {"notifycliententerview", client_arrived},
    {"notifyclientmoved", client_arrived},
    {"notifyclientleftview", client_left},
    {"notifyclientupdated", [](Tab& tab, const Row& row) { broadcast_user_if_selected(tab, num(row, "clid")); }},
    {"notifychannelcreated", channel_changed},
    {"notifychanneledited", channel_changed},
    {"notifychannelmoved", channel_changed},
    {"notifychannelpasswordchanged", channel_changed},
    {"notifychanneldescriptionchanged", description_changed},
    {"notifyclientchatcomposing", [](Tab& tab, const Row& row) { private_chat_status(tab, row, "composing"); }},
    {"notifyclientchatclosed", [](Tab& tab, const Row& row) { private_chat_status(tab, row, "closed"); }},
};

} // namespace

void on_row(Tab& tab, const codec::ParsedCommand& item)
{
    // A name in the table wins; after it come the "virtualserver_" names and last the replies, so
    // a row gets one handler at most.
    if (const auto handler = handlers.find(item.name); handler != handlers.end())
        handler->second(tab, item.row);
    else if (item.name.starts_with("virtualserver_"))
        patch_server_props(tab, item.row);
    else if (item.is_reply())
        reply_arrived(tab, item.row);
}

} // namespace orvane_yorn::features::info
