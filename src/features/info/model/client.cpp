/*
 * Builds the record that describes one client, from the tab's tables and later from a fuller reply
 * of the server. user_info makes the whole record; detailed_user_info lays over it what the reply
 * or a measurement knows better, using the same readers. Texts from the server are checked,
 * shortened or replaced by a fallback on the way, so a sparse row still gives a usable record.
 */
#include "features/info/model/client.hpp"

#include "base/payload.hpp"
#include "base/text.hpp"
#include "features/info/model/values.hpp"
#include "session/directory.hpp"
#include "session/node_ids.hpp"
#include "session/texts.hpp"
#include "tree/client_node.hpp"
#include "tree/readers.hpp"

namespace orvane_yorn::features::info::model {
namespace {

constexpr std::size_t most_badges = 100;

json server_groups(const session::Tab& tab, const Row& client)
{
    json names = json::array();
    for (std::string_view id : tree::list_of(arg(client, "client_servergroups"))) {
        // The cap keeps an overlong list from the server from growing the record without end.
        if (names.size() == tree::most_groups_of_a_client)
            break;
        // A group whose name isn't known is shown by its id.
        const std::string& name = arg(tab.server_groups[num(id)], "name");
        names.push_back(cut_chars(name.empty() ? id : name, tree::longest_group_name));
    }
    return names;
}

std::string channel_group(const session::Tab& tab, const Row& client)
{
    const std::int64_t id = num(client, "client_channel_group_id");
    const std::string& name = arg(tab.channel_groups[id], "name");
    // The name comes first, then a positive id as digits, and the unknown text only when there is
    // neither.
    return !name.empty() ? name : id > 0 ? std::to_string(id) : unknown;
}

std::string image_extension(std::string_view field)
{
    std::string extension = ascii_lower(trim(field));
    // A field of nothing but dots is erased whole, because the search then returns npos; it ends
    // as "png".
    extension.erase(0, extension.find_first_not_of('.'));
    if (extension == "jpeg")
        return "jpg";
    // Only these endings get into the image's path, whatever the server sent: ".JPEG" becomes
    // "jpg", "bmp" becomes "png".
    return extension == "jpg" || extension == "gif" || extension == "svg" || extension == "webp" ? extension : "png";
}

// …dvk=4:Gold_Member:png,7
json badges(std::string_view text, const std::string& forum)
{
    constexpr std::string_view marker = "dvk=";
    json list = json::array();
    if (!text.contains(marker))
        return list;
    for (std::string_view entry : split(text.substr(text.find(marker) + marker.size()), ',')) {
        std::vector<std::string_view> fields = split(entry, ':');
        // Missing fields become empty and surplus ones are dropped, so the three indexes below
        // exist. The entry "7" gives "Badge 7" with a png image.
        fields.resize(3);
        const double number = parse_decimal(trim(fields[0])).value_or(0);
        // The id has to be a positive whole number: "0", "-3" and "4.5" are passed over, and the
        // entries after them still count.
        if (!std::isfinite(number) || number <= 0 || number != std::trunc(number))
            continue;
        // Refused entries don't use up the limit, as it is compared with the badges already
        // accepted.
        if (list.size() == most_badges)
            break;
        // A whole number can still be too large for 64 bits, where a plain cast would be
        // undefined.
        const std::int64_t id = saturate(number);
        const std::string name = trimmed(replace_all(fields[1], "_", " "));
        const std::string image = fmt::format("/uploads/badges/badge-{}.{}", id, image_extension(fields[2]));
        // Without a forum address the image is left empty, as the path alone would lead nowhere.
        list.push_back({{"id", id},
                        {"name", name.empty() ? fmt::format("Badge {}", id) : name},
                        {"imageUrl", forum.empty() ? "" : forum + image}});
    }
    return list;
}

// Some servers give it in seconds.
json client_ping(const Row& client)
{
    // The -1 marks a missing value and ends as null. Anything below 1 is taken as seconds: 0.045
    // gives 45, while 45.4 gives 45 as it stands.
    const double ping = parse_float(either(client, "connection_ping", "client_ping"), -1);
    return ping < 0 ? json() : json(saturate(std::round(ping < 1 ? ping * 1000 : ping)));
}

std::string forum_account(const Row& client)
{
    const std::int64_t id = num(client, "client_teaforo_id"), flags = leading_num(client, "client_teaforo_flags");
    if (id <= 0)
        return "";
    const std::string& name = arg(client, "client_teaforo_name");
    // The flags are bits that can be set together: 6 adds both suffixes, 2 only the first.
    return (name.empty() ? fmt::format("Orvane Forum #{}", id) : name) + (flags & 2 ? " (Stuff)" : "")
        + (flags & 4 ? " (Premium)" : "");
}

} // namespace

json user_info(const session::Tab& tab, const std::string& node, std::int64_t now_seconds, const std::string& forum)
{
    const std::int64_t id = session::tree_client(node).value_or(0);
    if (!tab.clients.find(id))
        return nullptr;
    const Row& client = tab.clients[id];
    const Row* channel = tab.channels.find(num(client, "cid"));
    const std::int64_t since = leading_num(client, "client_lastconnected");
    // The hook may be unset; the activity is null then.
    const auto& decode_activity = tab.directory.hooks.decode_activity;
    // A connection time of 0 or one later than now, as with clocks that disagree, gives the
    // unknown text instead of a negative duration. With now at 1000 and a start at 400 it is the
    // text for 600 seconds.
    json record = {
        {"id", node},
        {"nickname", arg(client, "client_nickname")},
        {"isOwnClient", id == tab.own_client_id},
        {"channelName", channel ? arg(*channel, "channel_name") : unknown},
        {"ping", client_ping(client)},
        {"description", arg(client, "client_description")},
        {"talkRequest", flag(client, "client_talk_request")},
        {"talkRequestMessage", arg(client, "client_talk_request_msg")},
        {"country", or_unknown(arg(client, "client_country"))},
        {"version", or_unknown(arg(client, "client_version"))},
        {"onlineSince", since > 0 && since <= now_seconds ? session::uptime_text(now_seconds - since) : unknown},
        {"badges", badges(arg(client, "client_badges"), forum)},
        {"serverGroups", server_groups(tab, client)},
        {"channelGroup", channel_group(tab, client)},
        {"isRecording", flag(client, "client_is_recording")},
        {"activity", decode_activity ? decode_activity(arg(client, "client_meta_data")) : json()},
    };
    // Negative numbers are raised to 0 first, so that add_known meets a single form of a number
    // without meaning.
    add_known(record,
              {{"databaseId", std::max<std::int64_t>(leading_num(client, "client_database_id"), 0)},
               {"lastConnectedAt", std::max<std::int64_t>(since, 0)},
               {"platform", trimmed(arg(client, "client_platform"))},
               {"uniqueId", trimmed(arg(client, "client_unique_identifier"))},
               {"avatarHash", trimmed(arg(client, "client_flag_avatar"))},
               {"forumAccount", forum_account(client)}});
    return record;
}

json detailed_user_info(json record, const Row& reply, std::optional<double> measured_ping, const session::Tab& tab)
{
    // A measured ping goes before the reply's own. If there is neither, the record keeps the one
    // that it has.
    if (const json ping = measured_ping ? json(saturate(std::round(*measured_ping))) : client_ping(reply);
        !ping.is_null())
        record["ping"] = ping;
    // Being present is enough here, so even an empty name replaces the old one.
    if (reply.contains("client_channel_group_name"))
        record["channelGroup"] = arg(reply, "client_channel_group_name");
    // An empty list replaces nothing, since it may just mean that the reply didn't name the
    // groups.
    if (const json groups = server_groups(tab, reply); !groups.empty())
        record["serverGroups"] = groups;
    return record;
}

} // namespace orvane_yorn::features::info::model
