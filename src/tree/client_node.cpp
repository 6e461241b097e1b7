/*
 * Writes a client as one JSON object into the Writer that the whole tree shares. Voice first
 * settles what depends on both the client and the listener, such as mutes and lamps; flags, meta,
 * icons and name then follow in the order of the JSON text. lamp_of uses the same Voice for a
 * single row, so a lamp computed alone follows the same rules as the tree. Groups are read once
 * per ClientNodes, and clients only point at them.
 */
#include "tree/client_node.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "tree/readers.hpp"

#include <algorithm>

namespace orvane_yorn::tree {
namespace {

using Quoted = Writer::Quoted;
using QuotedOrNull = Writer::QuotedOrNull;

// Values of "namemode"; with another one, display_name leaves the group's name out.
constexpr std::int64_t name_before = 1;
constexpr std::int64_t name_after = 2;

std::map<std::int64_t, Group> groups(const Table& rows)
{
    std::map<std::int64_t, Group> table;
    for (const Row& row : rows) {
        const std::int64_t id = rows.id_of(row);
        // The name is cut here, once, so each later copy of it is bounded.
        table[id] = {id, cut_chars(arg(row, "name"), longest_group_name), icon(row, "iconid"), num(row, "sortid"),
                     num(row, "namemode")};
    }
    return table;
}

const Group* find_group(const std::map<std::int64_t, Group>& table, std::int64_t id)
{
    auto found = table.find(id);
    return found == table.end() ? nullptr : &found->second;
}

std::string_view truth(bool value)
{
    return value ? "true" : "false";
}

// [Admin Mod] Kim [Op] (Lunch)
std::string display_name(const Client& client, const std::vector<const Group*>& groups, std::string_view away_message)
{
    std::vector<std::string> before, after;
    for (const Group* group : groups)
        if (group->name_mode == name_before || group->name_mode == name_after)
            (group->name_mode == name_before ? before : after).push_back(group->name);
    std::string name = before.empty() ? "" : "[" + join(before, " ") + "] ";
    name += client.nickname;
    if (!after.empty())
        name += " [" + join(after, " ") + "]";
    // A message of nothing but blanks adds no brackets.
    if (!trim(away_message).empty())
        name += " (" + trimmed(away_message) + ")";
    return name;
}

} // namespace

// Whether a client is there, may talk, hears, and is shown talking.
struct ClientNodes::Voice {
    // A music bot can talk at any power. Others need enough power or the talker flag: 20 in a
    // channel that asks for 50 will do only with the flag. The own mutes come from the input, not
    // from the row.
    Voice(const TreeInput& input, const Client& client, std::int64_t needed_talk_power)
        : needed_talk_power(needed_talk_power)
        , is_self(client.id == input.server.own_client_id)
        , is_talker(flag(client.is_talker))
        , can_talk(client.type == music_bot || client.talk_power >= needed_talk_power || is_talker)
        , input_muted(is_self ? input.own_input_muted : flag(client.input_muted))
        , output_muted(is_self ? input.own_output_muted : flag(client.output_muted))
        , away(flag(client.away))
        , away_message(away ? client.away_message : "")
    {
        // An own channel of 0 matches nobody; otherwise clients whose channel is 0 too would count
        // as being in the same one.
        const bool in_earshot =
            is_self || (input.server.own_channel_id > 0 && input.server.own_channel_id == client.channel_id);
        // Talking takes all of these conditions, whereas whispering below takes none of them: a
        // whisperer in another channel is shown too.
        lamp.talking = in_earshot && can_talk && !input.deafened && !output_muted
            && (input.server.talkers.contains(client.id) || flag(client.flag_talking));
        lamp.whispering = input.server.whisperers.contains(client.id);
    }

    std::int64_t needed_talk_power;
    // Members are initialised in this order, whatever the constructor's list says: can_talk reads
    // is_talker, the mutes read is_self, and away_message reads away.
    bool is_self, is_talker, can_talk, input_muted, output_muted, away;
    std::string_view away_message;
    Lamp lamp;
};

Lamp lamp_of(const TreeInput& input, const Row& row)
{
    const Client client(row);
    return ClientNodes::Voice(input, client, num(input.server.channels[client.channel_id], "channel_needed_talk_power"))
        .lamp;
}

ClientNodes::ClientNodes(Writer& out, const TreeInput& input)
    : out(out)
    , input(input)
    , server_groups(groups(input.server.server_groups))
    , channel_groups(groups(input.server.channel_groups))
{
}

void ClientNodes::write(const Client& client, std::int64_t needed_talk_power)
{
    const Voice voice(input, client, needed_talk_power);
    const std::string_view type = client.type == music_bot ? R"("bot")" : R"("user")";
    const std::vector<std::string_view> group_ids = list_of(client.servergroups);
    const Group* channel_group = find_group(channel_groups, num(client.channel_group_id));
    Groups groups = known_groups(group_ids);

    out.note_lamp(client.id, voice.lamp);
    out << R"({"flags":[)";
    write_flags(client, voice);
    out << R"(],"icon":)" << type << R"(,"id":"u-)" << client.id << R"(","meta":{)";
    write_meta(client, voice, group_ids);
    out << R"(,"trailingIcons":[)";
    // Takes a copy of the groups and adds the channel group itself. That is why the channel group
    // joins `groups` only afterwards, for the name: earlier, its icon would come twice.
    write_icons(client, groups, channel_group);
    out << R"(],"uid":)" << QuotedOrNull{trim(client.unique_identifier)};
    if (channel_group)
        groups.push_back(channel_group);
    out << R"(},"name":)" << Quoted{display_name(client, groups, voice.away_message)};
    out << R"(,"parentId":"ch-)" << client.channel_id << R"(","type":)" << type << "}";
}

// Ids that don't parse become 0, which no row of a table has, so they are skipped like unknown
// ones. The limit counts the known groups only.
ClientNodes::Groups ClientNodes::known_groups(const std::vector<std::string_view>& ids) const
{
    Groups known;
    for (std::string_view id : ids)
        if (const Group* group = find_group(server_groups, parse_integer(id).value_or(0));
            group && known.size() < most_groups_of_a_client)
            known.push_back(group);
    return known;
}

void ClientNodes::write_flags(const Client& client, const Voice& voice)
{
    out.flag("self", voice.is_self);
    out.flag("can-talk", voice.can_talk);
    out.flag("is-talker", voice.is_talker);
    out.flag("talk-request", flag(client.talk_request));
    out.lamp([&] {
        out.flag("talking", voice.lamp.talking);
        out.flag("whispering", voice.lamp.whispering);
    });
    out.flag("channel-commander", flag(client.is_channel_commander));
    out.flag("away", voice.away);
    out.flag("input-muted", voice.input_muted);
    out.flag("output-muted", voice.output_muted);
    out.flag("camera-live", input.server.camera_live_clients.contains(client.id));
    out.flag("screen-live", input.server.screen_live_clients.contains(client.id));
    out.flag("recording", flag(client.is_recording));
}

void ClientNodes::write_meta(const Client& client, const Voice& voice, const std::vector<std::string_view>& group_ids)
{
    out << R"("activity":)" << (input.decode_activity ? to_text(input.decode_activity(client.meta_data)) : "null");
    out << R"(,"avatarHash":)" << QuotedOrNull{trim(client.flag_avatar)};
    out << R"(,"awayMessage":)" << QuotedOrNull{voice.away_message};
    out << R"(,"canTalk":)" << truth(voice.can_talk);
    out << R"(,"cid":)" << client.channel_id << R"(,"clid":)" << client.id;
    out << R"(,"country":)" << QuotedOrNull{trim(client.country)};
    out << R"(,"isSelf":)" << truth(voice.is_self);
    out << R"(,"neededTalkPower":)" << voice.needed_talk_power;
    out << R"(,"nickname":)" << Quoted{client.nickname};
    out << R"(,"serverGroups":[)";
    // Each id of the row, also one that known_groups has left out.
    for (std::string_view id : group_ids)
        out.next() << Quoted{id};
    out << R"(],"talkPower":)" << client.talk_power;
    out << R"(,"talkRequestMessage":)" << QuotedOrNull{client.talk_request_msg};
    out.lamp([&] { out << R"(,"talking":)" << truth(voice.lamp.talking); });
}

void ClientNodes::write_icons(const Client& client, Groups groups, const Group* channel_group)
{
    // Every icon is written with the server's uid, so without one there are none.
    if (input.server.server_uid.empty())
        return;
    // By sort id, then by id: (10, 7) before (10, 9) before (20, 2).
    std::ranges::sort(groups, {}, [](const Group* group) { return std::pair(group->sort_id, group->id); });
    // Added after the sorting, which reads through every pointer: this one may be null, and the
    // loop checks for that.
    groups.push_back(channel_group);
    for (const Group* group : groups)
        if (group && group->icon_id != 0)
            out.next().icon(group->icon_id, input.server.server_uid, &group->name);
    // The client's own icon comes last and without a name; 0 means none.
    if (const std::uint32_t own = icon(client.icon_id))
        out.next().icon(own, input.server.server_uid);
}

} // namespace orvane_yorn::tree
