// The commands that change something on the server.
#include "base/text.hpp"
#include "identity/identity.hpp"
#include "standin/world_commands.hpp"

#include <algorithm>

namespace orvane_yorn::standin {
namespace {

using std::to_string;

// For commands a client sends that need no effect here: muting and connection figures are accepted
// and leave the world as it is. An empty Result<> stands for success in these handlers, and fail()
// carries the error.
Result<> nothing(const Request&)
{
    return {};
}

// The sender goes with Reason::Left, and only its "reasonmsg" is passed on. Nothing may read
// request.sender after the remove.
Result<> disconnect(const Request& request)
{
    request.world.remove(request.sender.id, Reason::Left, request.properties("reasonmsg"));
    return {};
}

Result<> update_self(const Request& request)
{
    const Row changes = request.properties("client_");
    // An update without a nickname skips these checks, so changes to other properties are not held
    // up by the name.
    if (changes.contains("client_nickname")) {
        const std::string& nickname = arg(changes, "client_nickname");
        // The length is counted in characters, not bytes. 3 and 30 are both still accepted.
        if (count_chars(nickname) < 3 || count_chars(nickname) > 30)
            return fail(verbatim("invalid parameter size", 1541));
        // client_named gives 0 for a free name. The sender's own number is let through too, so
        // sending the present nickname again is no error.
        if (const int owner = request.world.client_named(nickname); owner != 0 && owner != request.sender.id)
            return fail(verbatim("nickname is already in use", 513));
    }
    request.world.update(request.sender.id, changes);
    return {};
}

// Both sets of properties go into one update, with the "player_" ones laid over the "client_"
// ones.
Result<> edit_client(const Request& request)
{
    // The second are a music bot's.
    request.world.update(request.number("clid"), with(request.properties("client_"), request.properties("player_")));
    return {};
}

// The checks run in a fixed order, and the first that fails decides the error: permission, already
// there, password, room. Nothing changes before all have passed. Password and room count as well
// when somebody else is being moved.
Result<> move_client(const Request& request)
{
    World& world = request.world;
    const int who = request.number("clid"), target = request.number("cid");
    const Channel& channel = world.channels.at(target);
    // Moving oneself needs no permission, so it is checked here and not named in the command's
    // table entry.
    if (who != request.sender.id && !may(request.world, request.sender, "i_client_move_power"))
        return fail(verbatim("insufficient client permissions", missing_permission));
    if (world.clients.at(who).channel == target)
        return fail(verbatim("already member of channel", 770));
    // Both sides are hashes, since the client sends "cpw" hashed and the channel keeps it that
    // way. Hashing again here would make every password wrong.
    if (!channel.password.empty() && arg(request.row, "cpw") != channel.password)
        return fail(verbatim("invalid channel password", 781));
    // The limit counts who is inside before the move: with channel_maxclients=5 the fifth client
    // gets in while 4 are there, and the sixth is refused at 5.
    if (!num(channel.row, "channel_flag_maxclients_unlimited")
        && std::ssize(world.clients_in(target)) >= num(channel.row, "channel_maxclients"))
        return fail(verbatim("channel maxclient reached", 777));
    // A client's own move goes out with Reason::Own and no invoker. A move by somebody else names
    // who did it.
    if (who == request.sender.id)
        world.move(who, target);
    else
        world.move(who, target, Reason::Moved, request.invoker());
    return {};
}

// One command for two kinds of kick: "reasonid" 5 (Reason::Kick) removes the client from the
// server, and any other value sends it to the default channel. Somebody who is already there
// cannot be kicked from the channel, hence the error 770.
Result<> kick(const Request& request)
{
    World& world = request.world;
    const int who = request.number("clid");
    const Row details = with(request.invoker(), request.properties("reasonmsg"));
    if (request.number("reasonid") == int(Reason::Kick))
        world.remove(who, Reason::Kick, details);
    else if (world.clients.at(who).channel != world.default_channel())
        world.move(who, world.default_channel(), Reason::ChannelKick, details);
    else
        return fail(verbatim("already member of channel", 770));
    return {};
}

// Tells just the client in "clid", whoever else could see it. The sender gets no copy, unlike with
// send_text.
Result<> tell_client(const Request& request, std::string_view name, const Row& row)
{
    request.world.tell(request.world.clients.at(request.number("clid")), name, {row});
    return {};
}

Result<> poke(const Request& request)
{
    return tell_client(request, "notifyclientpoke", with(request.invoker(), request.properties("msg")));
}

// Names the one who types, not the one who is told: "clid" in the command is the receiver, "clid"
// in this row is the sender.
Row typist(const Request& request)
{
    return {{"clid", to_string(request.sender.id)}, {"cluid", arg(request.sender.row, "client_unique_identifier")}};
}

// Keeps no state: each command becomes one notification, and the receiver has to decide how long
// to show it.
Result<> compose(const Request& request)
{
    return tell_client(request, "notifyclientchatcomposing", typist(request));
}

// Only the other side is told. The messages exchanged so far are not touched, since private ones
// are never stored.
Result<> close_chat(const Request& request)
{
    return tell_client(request, "notifyclientchatclosed", typist(request));
}

// targetmode 1: to the client "target"; 2: to the own channel; 3: to the server. The sender gets it too.
Result<> send_text(const Request& request)
{
    World& world = request.world;
    const int mode = request.number("targetmode"), target = request.number("target");
    Row message = with(request.invoker(), {{"targetmode", to_string(mode)}, {"msg", arg(request.row, "msg")}});
    if (mode == 1) {
        if (!world.clients.contains(target))
            return fail(verbatim("invalid clientID", 512));
        message["target"] = to_string(target);
        // The set holds a client once, so whoever writes to itself gets the message once and not
        // twice.
        for (int id : std::set{target, request.sender.id})
            world.tell(world.clients.at(id), "notifytextmessage", {message});
        return {};
    }
    // The conversation it belongs to: 0 for the server, otherwise a channel. With mode 2, target 7
    // and a sender in channel 3 it is 7 if conversations are kept, else 3.
    const int place = mode != 2 ? 0 : world.keeps_conversations ? target : request.sender.channel;
    // Has to be set before the loop below, which takes "cid" as the sign that the sender may be
    // writing to a channel it is not in.
    if (place != 0 && world.keeps_conversations)
        message["cid"] = to_string(place);
    // Stored even when keeps_conversations is off. Index 0 is the server's, and the first message
    // to a place creates its list.
    world.conversations[place].push_back({{"cid", to_string(place)},
                                          {"timestamp", to_string(world.clock_ms())},
                                          {"msg", arg(message, "msg")},
                                          {"sender_name", arg(message, "invokername")},
                                          {"sender_unique_id", arg(message, "invokeruid")}});
    // Server messages reach every real client, channel messages those who are in the channel;
    // being subscribed to it is not enough. The sender is added when the message has a "cid", or
    // it would not see its own words in another channel.
    for (int id : world.real_clients())
        if (place == 0 || world.clients.at(id).channel == place || (id == request.sender.id && message.contains("cid")))
            world.tell(world.clients.at(id), "notifytextmessage", {message});
    return {};
}

// The newest message of the range goes.
Result<> delete_text(const Request& request)
{
    Rows& messages = request.world.conversations[request.number("cid")];
    // Only the upper end counts. With messages at 100, 200 and 300 and timestamp_end=250, the one
    // at 200 goes.
    auto in_range = [&](const Row& message) { return num(message, "timestamp") <= num(request.row, "timestamp_end"); };
    if (auto newest = std::find_if(messages.rbegin(), messages.rend(), in_range); newest != messages.rend())
        messages.erase(std::next(newest).base());
    return {};
}

// The template argument makes the subscribing and the unsubscribing command out of one body.
template <bool wanted> Result<> subscribe_one(const Request& request)
{
    request.world.subscribe(request.sender, {request.number("cid")}, wanted);
    return {};
}

template <bool wanted> Result<> subscribe_all(const Request& request)
{
    // All numbers go into a single call, so the world handles them as one change and not channel
    // by channel.
    std::vector<int> ids;
    for (const auto& [id, channel] : request.world.channels)
        ids.push_back(id);
    request.world.subscribe(request.sender, ids, wanted);
    return {};
}

// Whether the channel (0: a new one) can stand below `above` in that parent, under that name.
Result<> check_place(const World& world, int id, int parent, int above, std::string_view name)
{
    // 0 is the top level and always exists. An existing channel may not go below one of its own
    // descendants: with 5 inside 2, moving 2 into 5 would make a loop that is_within could not
    // climb out of. A new channel has no descendants, so that part is skipped.
    if (parent != 0 && (!world.channels.contains(parent) || (id != 0 && world.is_within(parent, id))))
        return fail(verbatim("invalid channelID", 768));
    // `above` 0 means the first place. Otherwise it has to be another channel with the same
    // parent, as the order links siblings only.
    if (above != 0
        && (above == id || !world.channels.contains(above) || num(world.channels.at(above).row, "cpid") != parent))
        return fail(verbatim("invalid channel order", 778));
    if (name.empty())
        return fail(verbatim("invalid parameter", 1538));
    // Names need to differ among siblings only, so the same name may appear under two parents.
    // Leaving out the channel itself lets it keep its name when it is edited or moved.
    for (const auto& [other, channel] : world.channels)
        if (other != id && num(channel.row, "cpid") == parent && arg(channel.row, "channel_name") == name)
            return fail(verbatim("channel name is already in use", 771));
    return {};
}

Result<> create_channel(const Request& request)
{
    const std::string& name = arg(request.row, "channel_name");
    const int parent = request.number("cpid");
    if (Result<> place = check_place(request.world, 0, parent, request.number("channel_order"), name); !place)
        return place;
    // The default comes first and what the client sends is laid over it, so a channel is permanent
    // only if the client says so.
    const Row properties = with({{"channel_flag_permanent", "0"}}, request.properties("channel_"));
    request.world.add_channel(name, parent, properties, request.invoker());
    return {};
}

Result<> edit_channel(const Request& request)
{
    const int id = request.number("cid");
    // The check needs the channel as it would be afterwards. An edit that sends just a new name is
    // thus tested with the parent and order the channel already has.
    const Row edited = with(request.world.channels.at(id).row, request.properties("channel_"));
    Result<> place =
        check_place(request.world, id, num(edited, "cpid"), num(edited, "channel_order"), arg(edited, "channel_name"));
    if (!place)
        return place;
    // An edit that changes nothing is an error and not a silent success, and nobody is told of it.
    if (edited == request.world.channels.at(id).row)
        return fail(verbatim("database no modifications", 1283));
    request.world.edit_channel(id, request.properties("channel_"), request.invoker());
    return {};
}

Result<> move_channel(const Request& request)
{
    const int id = request.number("cid"), parent = request.number("cpid"), above = request.number("order");
    const Row& row = request.world.channels.at(id).row;
    // The place is checked before asking whether anything changes, so an impossible target gets
    // its own error.
    if (Result<> place = check_place(request.world, id, parent, above, arg(row, "channel_name")); !place)
        return place;
    if (num(row, "cpid") == parent && num(row, "channel_order") == above)
        return fail(verbatim("database no modifications", 1283));
    request.world.move_channel(id, parent, above, request.invoker());
    return {};
}

Result<> delete_channel(const Request& request)
{
    World& world = request.world;
    const int id = request.number("cid");
    // Asks whether the default channel lies within this one, so a parent of it is refused too.
    // "force" does not get past this.
    if (world.is_within(world.default_channel(), id))
        return fail(verbatim("cannot delete default channel", 773));
    // Clients in subchannels count as well, not only those directly in the channel.
    auto is_inside = [&](const auto& entry) { return world.is_within(entry.second.channel, id); };
    if (!request.number("force") && std::ranges::any_of(world.clients, is_inside))
        return fail(verbatim("channel not empty", 772));
    world.delete_channel(id, request.invoker());
    return {};
}

Result<> set_channel_group(const Request& request)
{
    Client* client = by_database_id(request);
    if (!client)
        return fail(verbatim("invalid clientID", 512));
    // Somebody in another channel is left as is, and the command succeeds without a notification.
    if (client->channel != request.number("cid"))
        return {};
    const std::string &group = arg(request.row, "cgid"), channel = to_string(client->channel);
    client->row["client_channel_group_id"] = group;
    const Row change = {{"clid", to_string(client->id)}, {"cgid", group}, {"cid", channel}, {"cgi", channel}};
    request.world.tell_all("notifyclientchannelgroupchanged", with(request.invoker(), change), client->channel);
    return {};
}

Result<> edit_server(const Request& request)
{
    World& world = request.world;
    Row changes = request.properties("virtualserver_");
    // Taken out of the changes before they are stored and sent to everybody, so the plain password
    // ends up neither in the server's row nor in the notification.
    if (auto password = changes.extract("virtualserver_password"))
        world.password = identity::hash_password(password.mapped());
    world.server = with(world.server, changes);
    world.tell_all("notifyserveredited", with(with(changes, request.invoker()), {{"reasonid", "10"}}));
    return {};
}

} // namespace

// The first match by client number, or null when nobody with that database id is connected. The
// pointer goes into world.clients and holds until that client is removed.
Client* by_database_id(const Request& request)
{
    for (auto& [id, client] : request.world.clients)
        if (arg(client.row, "client_database_id") == arg(request.row, "cldbid"))
            return &client;
    return nullptr;
}

void change_server_group(const Request& request, Client& client, const std::string& group, bool added)
{
    // Copies, because the pieces from split point into the string that is replaced below. Dropping
    // the group first keeps it from being listed twice: adding 6 to "6,8" gives "8,6". Empty
    // pieces are skipped, so a client without groups gets no stray comma.
    std::vector<std::string> groups;
    for (std::string_view held : split(arg(client.row, "client_servergroups"), ','))
        if (held != group && !held.empty())
            groups.emplace_back(held);
    if (added)
        groups.push_back(group);
    client.row["client_servergroups"] = join(groups, ",");
    // Kept by database id, not client number. The row has to be written first, as groups_of is
    // given the client.
    request.world.rights.groups[int(num(client.row, "client_database_id"))] = groups_of(client);
    request.world.tell_all(added ? "notifyservergroupclientadded" : "notifyservergroupclientdeleted",
                           with(request.invoker(), {{"clid", to_string(client.id)}, {"sgid", group}}), client.channel);
    // Comes last, once both the row and the kept groups are up to date.
    apply_rights(request.world);
}

// Handlers that look up a sent "clid" or "cid" with at(), which throws for unknown numbers, have
// that key listed here. "sendtextmessage" and "channelcreate" check their numbers themselves,
// because 0 or a differing meaning is allowed there.
const std::vector<Known> acting_commands = {
    {"clientdisconnect", disconnect},
    {"clientupdate", update_self},
    {"clientedit", edit_client, {"clid"}, "b_client_modify_description"},
    {"clientmove", move_client, {"clid", "cid"}},
    {"clientkick", kick, {"clid"}, "i_client_kick_from_server_power"},
    {"clientpoke", poke, {"clid"}},
    {"clientmute", nothing, {"clid"}},
    {"clientunmute", nothing, {"clid"}},
    {"setconnectioninfo", nothing},
    {"clientchatcomposing", compose, {"clid"}},
    {"clientchatclosed", close_chat, {"clid"}},
    {"sendtextmessage", send_text},
    {"conversationmessagedelete", delete_text, {"cid"}},
    {"channelsubscribe", subscribe_one<true>, {"cid"}},
    {"channelunsubscribe", subscribe_one<false>, {"cid"}},
    {"channelsubscribeall", subscribe_all<true>},
    {"channelunsubscribeall", subscribe_all<false>},
    {"channelcreate", create_channel, {}, "b_channel_create_permanent"},
    {"channeledit", edit_channel, {"cid"}, "i_channel_modify_power"},
    {"channelmove", move_channel, {"cid"}, "b_channel_modify_parent"},
    {"channeldelete", delete_channel, {"cid"}, "b_channel_delete_permanent"},
    {"setclientchannelgroup", set_channel_group, {"cid"}, "i_group_member_add_power"},
    {"serveredit", edit_server, {}, "b_virtualserver_modify_name"},
};

} // namespace orvane_yorn::standin
