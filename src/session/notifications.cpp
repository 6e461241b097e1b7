/*
 * Applies what a server tells to the tab's mirror of it: channels, clients, groups and the server
 * itself. apply_core_notify takes one item, queues its sound, finds the handler by name and
 * answers whether the mirror may have changed. Handlers write their log lines from the rows known
 * so far, so the order of logging and changing matters in most of them. Channels that go out of
 * view are gathered in Vacated, and finish_line, which has to run after the last item of a line,
 * then drops the clients in them.
 */
#include "session/notifications.hpp"

#include "base/system.hpp"
#include "base/text.hpp"
#include "link/refusals.hpp"
#include "session/chat.hpp"
#include "session/directory.hpp"
#include "session/event_log.hpp"
#include "session/people.hpp"
#include "session/reasons.hpp"
#include "session/server.hpp"
#include "session/sound_events.hpp"
#include "session/subscriptions.hpp"
#include "session/texts.hpp"
#include "tree/client.hpp"
#include "tree/order.hpp"
#include "tree/readers.hpp"

namespace orvane_yorn::session {
namespace {

using Item = codec::ParsedCommand;

// While the client is entering, channels are gathered aside, and what happens to them meanwhile happens there.
tree::Table& channels_of(Tab& tab)
{
    return tab.connected() ? tab.channels : tab.pending_channels;
}

// Nothing is logged while the tab is still entering, nor about clients that the tree doesn't show.
bool is_logged(const Tab& tab, const Row& client)
{
    return tab.connected() && tree::Client(client).is_shown();
}

// One line may take hundreds of channels out of view; their clients go together, at its end.
struct Vacated {
    std::set<std::int64_t> channels;
};

void channel_changed(Tab& tab, const Item& item)
{
    const Row& row = item.row;
    tree::Table& channels = channels_of(tab);
    const std::int64_t id = num(row, "cid");
    if (id <= 0)
        return;
    const Row* known = channels.find(id);
    if (!known && tab.connected())
        log_channel_change(tab, item.name, arg(row, "channel_name"), row);

    // A new channel stands in for its own old state, so the fallbacks below always have a row to
    // read.
    const Row& old = known ? *known : row;
    // An edit may carry only some fields, and a missing order or parent means the old one. A row
    // with just a new channel_name therefore leaves `moves` false and the channel in its place.
    const std::int64_t order = num(row.contains("channel_order") ? row : old, "channel_order");
    const std::int64_t parent = tree::parent_of(row.contains("pid") || row.contains("cpid") ? row : old);
    const bool moves = !known || order != num(old, "channel_order") || parent != tree::parent_of(old);
    // Has to come before the merge, while the table still holds the old order and parent of the
    // channel.
    if (moves)
        tree::unlink_channel(channels, id);
    // `old` isn't read after this, and `known` is only tested for null, since merging may change
    // the row they refer to.
    channels.merge(row);
    if (moves)
        tree::link_channel(channels, id, order, parent);
    if (flag(row, "channel_flag_default"))
        tree::keep_one_default(channels, id);
    // A channel that was known isn't counted again if its creation is told twice.
    if (known)
        return;
    note_new_channel(tab, id);
    // The server itself tells their number only once.
    if (item.name == "notifychannelcreated" && tab.channels_online > 0)
        ++tab.channels_online;
}

void channel_moved(Tab& tab, const Item& item)
{
    const Row& row = item.row;
    tree::Table& channels = channels_of(tab);
    const std::int64_t id = num(row, "cid");
    const Row* known = channels.find(id);
    if (!known)
        return;
    // A move names its fields "order" and "cpid", unlike the "channel_order" of the table, so they
    // can't simply be merged. Both values are copied before unlinking changes the table.
    const std::int64_t order = row.contains("order") ? num(row, "order") : num(*known, "channel_order");
    const std::int64_t parent = row.contains("cpid") ? num(row, "cpid") : tree::parent_of(*known);
    tree::unlink_channel(channels, id);
    tree::link_channel(channels, id, order, parent);
}

void channel_removed(Tab& tab, const Item& item)
{
    tree::Table& channels = channels_of(tab);
    const std::int64_t id = num(item.row, "cid");
    if (id <= 0) // the family of 0 is the whole server
        return;
    // The name is looked up in the table, so this must come before the erasing.
    if (tab.connected() && channels.find(id))
        log_channel_change(tab, item.name, channel_name(tab, id), item.row);
    // Gathered while the channel and those below it are still in the table. Only the top one has
    // to be unlinked, as the rest go with it.
    const std::set<std::int64_t> family = tree::channel_family(channels, id);
    const std::int64_t before = std::ssize(channels);
    tree::unlink_channel(channels, id);
    for (std::int64_t member : family)
        channels.erase(member);
    // The count drops by the rows that really went: with 40 online and 12 rows in the table, a
    // family of 3 leaves 9 rows and 40 - 12 + 9 = 37 online. It never drops below 1 here. A hidden
    // channel still exists, so hiding leaves the count alone.
    if (item.name == "notifychanneldeleted" && tab.channels_online > 0)
        tab.channels_online = std::max<std::int64_t>(1, tab.channels_online - before + std::ssize(channels));
    // Clients stay in their table until finish_line, which can then remove those of all these
    // channels in one pass.
    tab.part<Vacated>().channels.insert(family.begin(), family.end());
}

// The channel itself stays in the table; only the clients in it are to go.
void channel_unsubscribed(Tab& tab, const Item& item)
{
    // Who is in a channel sees the others there, subscribed or not.
    if (const std::int64_t id = num(item.row, "cid"); id > 0 && id != tab.own_channel_id)
        tab.part<Vacated>().channels.insert(id);
}

void client_entered(Tab& tab, const Item& item)
{
    Row client = item.row;
    // The target channel becomes the client's "cid", which the other handlers read. A "cid" that
    // the row brings itself is kept.
    if (client.contains("ctid"))
        client.try_emplace("cid", arg(client, "ctid"));
    const std::int64_t id = num(client, "clid"), from = num(client, "cfid"), to = num(client, "cid");
    const bool is_listed = num(item.row, "reasonid") == reason::came_into_view;
    // News may overtake the list of those who are there when the user enters.
    if (id <= 0 || (is_listed && !tab.connected() && tab.clients.has_left(id)))
        return;
    // News is a client that the tab didn't know, who isn't merely listed and really comes from
    // elsewhere: from 0 to 5 or from 3 to 5 counts, from 5 to 5 doesn't.
    const bool is_news = !tab.clients.find(id) && (from <= 0 || from != to) && !is_listed;
    if (id == tab.own_client_id)
        tab.own_channel_id = to;
    else if (is_news && is_logged(tab, client)) {
        // The quiet time holds back only the log line; the count below still goes up.
        if (Loop::here().now() >= tab.cues_quiet_until)
            log_appearance(tab, id, from, to, item.row);
        // Servers tell their count only when they are asked.
        tab.clients_online += from <= 0 && num(item.row, "reasonid") == reason::own_will;
    }
    // Neither what is left of their last connection nor their script is to read what is written to them.
    const auto partner = tab.chat_partners.find(arg(client, "client_unique_identifier"));
    // A chat partner is forgotten when someone with the same unique id, and no script, either
    // newly connects or finds a script in the partner's place. The script is looked up in the rows
    // from before this one.
    if (partner != tab.chat_partners.end() && !is_script(client)
        && ((is_news && from <= 0) || is_script(tab.clients[partner->second.client_id])))
        tab.chat_partners.erase(partner);
    // Last, because the tests above ask whom the tab knew before.
    tab.clients.put(std::move(client));
}

void client_left(Tab& tab, const Item& item)
{
    const std::int64_t id = num(item.row, "clid");
    if (id <= 0)
        return;
    // The user's own departure is only noted in self_leave, and the tables stay as they are. A
    // channel kick doesn't end the stay on the server, so it isn't noted there.
    if (id == tab.own_client_id && num(item.row, "reasonid") != reason::channel_kick) {
        tab.self_leave = item.row;
        return;
    }
    // Logged before the row is erased, since the nickname may have to come from it.
    if (id != tab.own_client_id && is_logged(tab, tab.clients[id])) {
        log_leave(tab, id, item.row);
        // Reasons that take a client off the server and so lower the count. Who was moved or
        // kicked to another channel is still online.
        constexpr std::int64_t from_server[] = {reason::timed_out, reason::server_kick, reason::ban, reason::left};
        if (tab.clients_online > 0 && std::ranges::count(from_server, num(item.row, "reasonid")) > 0)
            --tab.clients_online;
    }
    if (num(item.row, "ctid") == 0) // else they have only gone out of sight
        std::erase_if(tab.chat_partners, [&](const auto& partner) { return partner.second.client_id == id; });
    tab.clients.erase(id);
    tab.talkers.erase(id);
    tab.whisperers.erase(id);
}

void client_moved(Tab& tab, const Item& item)
{
    if (!item.row.contains("ctid"))
        return;
    const std::int64_t id = num(item.row, "clid"), to = num(item.row, "ctid");
    // A client that the tab doesn't know isn't added by a move, but the user's own channel is
    // noted below even then.
    if (Row* client = tab.clients.find(id)) {
        // The old channel has to be read before "cid" is overwritten. A move to the same channel
        // gives no line.
        if (const std::int64_t from = num(*client, "cid"); from > 0 && from != to && is_logged(tab, *client))
            log_switch(tab, id, from, to, item.row);
        (*client)["cid"] = std::to_string(to);
    }
    if (id == tab.own_client_id)
        tab.own_channel_id = to;
}

void client_updated(Tab& tab, const Item& item)
{
    const std::int64_t id = num(item.row, "clid");
    if (!tab.clients.find(id))
        return;
    const std::string& nickname = arg(item.row, "client_nickname");
    // A copy, because the merge overwrites the nickname in the table. It stays "" when the update
    // brings no nickname, and then no change of name is logged.
    const std::string old = nickname.empty() ? "" : arg(tab.clients[id], "client_nickname");
    tab.clients.merge(item.row);
    // Comes after the merge, so client_link already shows the new nickname.
    if (tab.connected() && !old.empty() && old != nickname)
        tab.log(tab.t(id == tab.own_client_id ? "log.ownNicknameChanged" : "log.nicknameChanged",
                      {{"name", client_link(tab, id)},
                       {"old", without_client_links(old)},
                       {"new", without_client_links(nickname)}}),
                Level::Info, LogKind::Other, id != tab.own_client_id);
}

void server_group_changed(Tab& tab, const Item& item)
{
    Row* client = tab.clients.find(num(item.row, "clid"));
    if (!client)
        return;
    const std::string& changed = arg(item.row, "sgid");
    std::vector<std::string> groups;
    // The group is left out in both cases and put back at the end when it was added. Adding 8 to
    // "6,8" thus gives "6,8" again and not 8 twice; removing 6 gives "8".
    for (std::string_view group : tree::list_of(arg(*client, "client_servergroups")))
        if (group != changed)
            groups.emplace_back(group);
    if (item.name == "notifyservergroupclientadded")
        groups.push_back(changed);
    (*client)["client_servergroups"] = join(groups, ",");
}

void channel_group_changed(Tab& tab, const Item& item)
{
    const Row& row = item.row;
    Row* client = tab.clients.find(num(row, "clid"));
    if (!client)
        return;
    (*client)["client_channel_group_id"] = arg(row, "cgid");
    // "cgi" wins over "cid" as the source of the group. When the row has neither, the old value
    // stays.
    if (const std::string_view source = row.contains("cgi") ? "cgi" : "cid"; row.contains(source))
        (*client)["client_channel_group_inherited_channel_id"] = arg(row, source);
}

void poked(Tab& tab, const Item& item)
{
    constexpr std::size_t most_pokes = 50;
    const Row& row = item.row;
    const std::string invoker = invoker_tag(row);
    // Only the log gets this cleaned text; the record for the page below carries the message as it
    // came.
    const std::string message = trimmed(without_client_links(strip_bbcode(arg(row, "msg"))));
    tab.log(
        tab.t(message.empty() ? "log.pokeReceivedEmpty" : "log.pokeReceived",
              {{"name", invoker.empty() ? client_link(tab, num(row, "invokerid")) : invoker}, {"message", message}}),
        Level::Info, LogKind::Poke);
    // The list holds 50 at most from here: the next poke pushes out the oldest.
    if (tab.pokes.size() == most_pokes)
        tab.pokes.erase(tab.pokes.begin());
    tab.pokes.push_back({{"invokerName", arg(row, "invokername")},
                         {"invokerUid", arg(row, "invokeruid")},
                         {"invokerId", num(row, "invokerid")},
                         {"message", arg(row, "msg")},
                         {"serverName", tab.directory.title_of(tab)},
                         {"timestamp", now_ms()},
                         {"connectionId", tab.id}});
    tab.emit("connection:on-poke", tab.pokes.back());
}

// The client counts no packets, but whoever asked about it waits for an answer.
link::Parameters connection_info_reply(const link::Ping& ping)
{
    using Milliseconds = std::chrono::duration<double, std::milli>;
    constexpr std::string_view kinds[] = {"speech", "keepalive", "control"};
    // Times go out in milliseconds, the ping with four decimals and its deviation with one: 23.5
    // ms becomes "23.5000".
    link::Parameters pairs = {
        {"connection_ping", fmt::format("{:.4f}", Milliseconds(ping.time).count())},
        {"connection_ping_deviation", fmt::format("{:.1f}", Milliseconds(ping.deviation).count())}};
    for (std::string_view kind : kinds) {
        for (std::string_view count : {"packets_sent", "bytes_sent", "packets_received", "bytes_received"})
            pairs.emplace_back(fmt::format("connection_{}_{}", count, kind), "0");
        pairs.emplace_back(fmt::format("connection_server2client_packetloss_{}", kind), "0.0000");
    }
    pairs.emplace_back("connection_server2client_packetloss_total", "0.0000");
    // Two directions, two periods and three kinds make 12 pairs, from
    // connection_bandwidth_sent_last_second_speech to
    // connection_bandwidth_received_last_minute_control.
    for (std::string_view direction : {"sent", "received"})
        for (std::string_view period : {"second", "minute"})
            for (std::string_view kind : kinds)
                pairs.emplace_back(fmt::format("connection_bandwidth_{}_last_{}_{}", direction, period, kind), "0");
    return pairs;
}

void connection_info_requested(Tab& tab, const Item&)
{
    // While one reply is still awaited, further requests send no second one, so they can't pile
    // up.
    if (tab.connected() && tab.connection && !tab.awaits("setconnectioninfo"))
        (void)tab.ask({.name = "setconnectioninfo",
                       .parameters = connection_info_reply(tab.connection->ping()),
                       .is_by_itself = true});
}

void command_ended(Tab& tab, const Item& item)
{
    const std::int64_t permission = num(item.row, "failed_permid");
    const auto& permission_name = tab.directory.hooks.permission_name;
    // Only errors that name a failed permission get a line here, and only when the hook is set and
    // knows its name.
    if (permission <= 0 || !permission_name || !tab.connected())
        return;
    if (const std::string name = permission_name(tab, permission); !name.empty())
        tab.log(tab.t("event.permissionFailed", {{"error", link::server_error(item.row)}, {"permission", name}}),
                Level::Error);
}

struct Handler {
    std::vector<std::string_view> names;
    void (*apply)(Tab&, const Item&);
    // What apply_core_notify answers for these names. Chat, pokes, connection info and errors set
    // it to false, as they leave channels, clients and groups alone.
    bool changes_mirror = true;
};

// Searched from the top, and the first entry with the name ends the search, so a name belongs in
// one entry only.
const Handler handlers[] = {
    {{"initserver"}, [](Tab& tab, const Item& item) { note_server_start(tab, item.row); }},
    {{"notifyserveredited", "notifyserverupdated"},
     [](Tab& tab, const Item& item) { note_server_patch(tab, item.row); }},
    {{"channellist", "notifychannellist"}, [](Tab& tab, const Item& item) { channels_of(tab).merge(item.row); }},
    {{"notifychannelcreated", "notifychanneledited", "notifychannelshow"}, channel_changed},
    {{"notifychannelmoved"}, channel_moved},
    {{"notifychanneldeleted", "notifychannelhide"}, channel_removed},
    {{"notifychannelunsubscribed"}, channel_unsubscribed},
    {{"notifycliententerview"}, client_entered},
    {{"notifyclientleftview"}, client_left},
    {{"notifyclientmoved"}, client_moved},
    {{"notifyclientupdated"}, client_updated},
    {{"notifyservergroupclientadded", "notifyservergroupclientdeleted"}, server_group_changed},
    {{"notifyclientchannelgroupchanged"}, channel_group_changed},
    {{"servergrouplist", "notifyservergrouplist"},
     [](Tab& tab, const Item& item) { tab.server_groups.merge(item.row); }},
    {{"channelgrouplist", "notifychannelgrouplist"},
     [](Tab& tab, const Item& item) { tab.channel_groups.merge(item.row); }},
    {{"notifytextmessage"}, [](Tab& tab, const Item& item) { take_chat_message(tab, item.row); }, false},
    {{"notifyclientpoke"}, poked, false},
    {{"notifyconnectioninforequest"}, connection_info_requested, false},
    {{"error"}, command_ended, false},
};

} // namespace

bool apply_core_notify(Tab& tab, const codec::ParsedCommand& item)
{
    // Queued before a handler runs, while the tab still shows the state from before the
    // notification.
    queue_notify_sound(tab, item);
    for (const Handler& handler : handlers) {
        if (std::ranges::count(handler.names, item.name) > 0) {
            handler.apply(tab, item);
            return handler.changes_mirror;
        }
    }
    const bool is_about_server = item.name.starts_with("virtualserver_"); // an answer has no name
    if (is_about_server)
        note_server_patch(tab, item.row);
    // A name that no handler takes and that isn't about the server changes nothing and gives
    // false.
    return is_about_server;
}

void finish_line(Tab& tab)
{
    // Leaves an empty set behind, so the next line starts without the channels of this one.
    const std::set<std::int64_t> channels = std::exchange(tab.part<Vacated>().channels, {});
    if (!channels.empty())
        tab.clients.erase_if([&](const Row& client) {
            // Goes by the channel that the client is in now, not when the channel was noted. The
            // user's own row stays even if its channel went.
            return channels.contains(num(client, "cid")) && num(client, "clid") != tab.own_client_id;
        });
}

} // namespace orvane_yorn::session
