/*
 * Builds the list of permissions from a compact table, gives the groups their starting values and
 * works out what a client may do. The table becomes rows once, and the constructor hands their
 * names out to the groups in `held`. Questions about a client go through `power`, which gathers
 * the keys of the holders that apply to it and takes the best value; `may`, `talk_power` and
 * `own_permissions` rest on that. No answer is cached, so a change in `held` counts from the next
 * question on, but it takes `apply_rights` to tell the clients.
 */
#include "standin/rights.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "standin/world.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace orvane_yorn::standin {
namespace {

using std::to_string;

// Set in the id of a grant to tell it from the permission it belongs to: 5 and 32773. This works
// while there are fewer than 32768 permissions.
constexpr int grant_bit = 0x8000;

// One chapter a line. "b_channel_modify: name topic" is short for two permissions.
// An empty line is a chapter that has only parts.
constexpr std::string_view chapters = R"(
b_serverinstance: help_view version_view info_view virtualserver_list binding_list permission_list permission_find
b_virtualserver: create delete start_any stop_any change_machine_id change_template
b_serverinstance: textmessage_send log_view log_add stop; b_serverquery: login
b_serverinstance: modify_settings modify_querygroup modify_templates

b_virtualserver: select info_view connectioninfo_view channel_list channel_search client_list client_search client_dblist client_dbsearch client_dbinfo permission_find custom_search
b_virtualserver: start stop token_list token_list_all token_add token_use token_edit_all token_delete token_delete_all log_view log_add join_ignore_password notify_register notify_unregister snapshot_create snapshot_deploy permission_reset
b_virtualserver_modify: name welcomemessage maxclients reserved_slots password default_servergroup default_channelgroup default_channeladmingroup channel_forced_silence complain antiflood ft_settings ft_quotas hostmessage hostbanner hostbutton port autostart needed_identity_security_level priority_speaker_dimm_modificator log_settings min_client_version icon_id weblist codec_encryption_mode temporary_passwords temporary_passwords_own channel_temp_delete_delay_default nickname

i_channel: min_depth max_depth permission_modify_power; b_channel: group_inheritance_end info_view; b_virtualserver: channel_permission_list
b_channel_create: child permanent semi_permanent temporary private with_topic with_description with_password with_banner with_maxclients with_maxfamilyclients with_sortorder with_default with_needed_talk_power with_temp_delete_delay modify_with_codec_opusvoice modify_with_codec_opusmusic; i_channel_create: modify_with_codec_maxquality modify_with_temp_delete_delay
b_channel_modify: parent make_default make_permanent make_semi_permanent make_temporary name topic description password banner codec codec_quality codec_latency_factor maxclients maxfamilyclients sortorder needed_talk_power temp_delete_delay; i_channel: modify_power needed_modify_power; b_channel_modify_make: codec_encrypted
b_channel_delete: permanent semi_permanent temporary flag_force; i_channel: delete_power needed_delete_power
b_channel_join: permanent semi_permanent temporary ignore_password ignore_maxclients; i_channel: join_power needed_join_power subscribe_power needed_subscribe_power description_view_power needed_description_view_power; b_channel: ignore_subscribe_power ignore_description_view_power

b_virtualserver_servergroup: list permission_list client_list; b_virtualserver_channelgroup: list permission_list client_list; b_virtualserver: client_permission_list channelclient_permission_list playlist_permission_list
b_virtualserver_servergroup: create; b_virtualserver_channelgroup: create
i_group: modify_power needed_modify_power member_add_power needed_member_add_power member_remove_power needed_member_remove_power sort_id show_name_in_tree; i_server_group: modify_power needed_modify_power member_add_power needed_member_add_power member_remove_power needed_member_remove_power self_add_power self_remove_power; i_channel_group: modify_power needed_modify_power member_add_power needed_member_add_power member_remove_power needed_member_remove_power self_add_power self_remove_power; i_permission: modify_power; b_permission_modify_power: ignore; b_group_is: permanent; i_displayed_group: id
b_virtualserver_servergroup: delete; b_virtualserver_channelgroup: delete
i_client: permission_modify_power needed_permission_modify_power max_clones_uid max_clones_ip max_clones_hwid max_idletime max_avatar_filesize max_channel_subscriptions max_channels max_temporary_channels max_playlists; b_playlist: create; i_playlist: view_power needed_view_power modify_power needed_modify_power permission_modify_power needed_permission_modify_power delete_power needed_delete_power song_add_power song_needed_add_power song_remove_power song_needed_remove_power song_move_power song_needed_move_power; i_icon: id; i_max: icon_filesize playlist_size playlists; b_icon: manage; b_client: is_priority_speaker skip_channelgroup_permissions force_push_to_talk ignore_bans ignore_antiflood ignore_vpn ignore_sticky issue_client_query_command use_reserved_slot use_channel_commander request_talker avatar_delete_other is_sticky allow_invisible
b_client: info_view permissionoverview_view permissionoverview_own remoteaddress_view custom_info_view; i_client: serverquery_view_power needed_serverquery_view_power
i_client: kick_from_server_power needed_kick_from_server_power kick_from_channel_power needed_kick_from_channel_power ban_power needed_ban_power move_power needed_move_power complain_power needed_complain_power ban_max_bantime; b_client_complain: list list_own delete delete_own; b_client_ban: list list_global trigger_list create create_global name ip hwid edit edit_global delete delete_own delete_global delete_own_global; b_client: even_textmessage_send
i_client: private_textmessage_power needed_private_textmessage_power talk_power needed_talk_power poke_power needed_poke_power whisper_power needed_whisper_power poke_max_clients; b_client: server_textmessage_send channel_textmessage_send offline_textmessage_send set_flag_talker set_talk_power; b_channel_conversation: message_delete
b_client: modify_description modify_own_description use_bbcode_any use_bbcode_url use_bbcode_image modify_dbproperties delete_dbproperties create_modify_serverquery_login; b_client_query: create create_own list list_own rename rename_own change_password change_own_password change_password_global delete delete_own
b_ft: ignore_password transfer_list; i_ft: file_upload_power needed_file_upload_power file_download_power needed_file_download_power file_delete_power needed_file_delete_power file_rename_power needed_file_rename_power file_browse_power needed_file_browse_power directory_create_power needed_directory_create_power quota_mb_download_per_client quota_mb_upload_per_client max_bandwidth_download max_bandwidth_upload)";

// Splits one line at semicolons into families and joins each family's prefix with its endings:
// "b_serverinstance: stop; b_serverquery: login" gives b_serverinstance_stop and
// b_serverquery_login.
std::vector<std::string> names_in(std::string_view chapter)
{
    std::vector<std::string> names;
    for (std::string_view family : split(chapter, ';')) {
        const std::size_t colon = family.find(':');
        // An empty line has no colon and so gives no names, but `make_list` still ends a chapter
        // for it.
        if (colon == std::string_view::npos)
            continue;
        for (std::string_view ending : split(trim(family.substr(colon + 1)), ' '))
            names.push_back(fmt::format("{}_{}", trim(family.substr(0, colon)), ending));
    }
    return names;
}

// Needs a prefix of two characters and a lower-case letter after it: b_channel_modify_name becomes
// "Channel modify name".
std::string described(std::string_view name)
{
    std::string words = replace_all(name.substr(2), "_", " ");
    words[0] = char(words[0] - 'a' + 'A');
    return words;
}

// Ids are counted from 1 in the order of the table, so a name put in between shifts the ids of
// those that follow. The first one, b_serverinstance_help_view, gets 1, and its grant
// i_needed_modify_power_serverinstance_help_view gets 32769.
Rows make_list()
{
    Rows rows, grants;
    int id = 0;
    for (std::string_view chapter : split(chapters, '\n')) {
        for (const std::string& name : names_in(chapter)) {
            // Only these rows have a "permdesc"; `own_permissions` tells permissions from grants
            // by it.
            rows.push_back({{"permid", to_string(++id)}, {"permname", name}, {"permdesc", described(name)}});
            grants.push_back({{"permid", to_string(id | grant_bit)}, {"permname", grant_of(name)}});
        }
        // The last id so far closes the chapter, and a chapter without names repeats the id of the
        // one before. These rows have no "permname", so whoever walks the list has to skip them.
        rows.push_back({{"group_id_end", to_string(id)}});
    }
    rows.insert(rows.end(), grants.begin(), grants.end());
    return rows;
}

// A yes or no gets 1, a size in bytes gets 200000 whatever `power` is, and the rest get `power`. A
// grant starts with i_ even when its permission starts with b_, so
// i_needed_modify_power_channel_modify_name gets 75 and not 1.
int usual_value(std::string_view name, int power = 75)
{
    constexpr int bytes = 200'000;
    return name.starts_with("b_") ? 1 : name.ends_with("_filesize") ? bytes : power;
}

void allow(std::map<std::string, Row>& held, const std::string& name, int value)
{
    held[name] = {{"permsid", name}, {"permvalue", to_string(value)}, {"permnegated", "0"}, {"permskip", "0"}};
}

constexpr std::string_view for_everybody[] = {
    "b_virtualserver_info_view",
    "b_virtualserver_connectioninfo_view",
    "b_virtualserver_token_use",
    "b_channel_join_permanent",
    "b_client_permissionoverview_own",
    "i_client_poke_power",
    "i_client_private_textmessage_power",
    "b_client_channel_textmessage_send",
    "b_client_server_textmessage_send",
    "i_client_complain_power",
    "i_ft_file_browse_power",
    "i_client_max_avatar_filesize",
};

} // namespace

std::string grant_of(std::string_view permission)
{
    return fmt::format("i_needed_modify_power_{}", permission.substr(2));
}

// "sgid=6" gets nearly the whole list, grants included, so a permission added to the table reaches
// it by itself. The other groups get only the names listed for them; whatever is not held counts
// as 0 in `power`.
Rights::Rights()
{
    // Rank, icon and name of a group are its own business.
    auto is_personal = [](std::string_view name) {
        // Matches i_group_sort_id, i_group_show_name_in_tree and i_displayed_group_id besides the
        // icon. Their grants begin with i_needed and are handed out all the same.
        return name == "i_icon_id" || name.starts_with("i_group_s") || name.starts_with("i_displayed");
    };
    for (const Row& row : permission_list())
        if (const std::string& name = arg(row, "permname"); !name.empty() && !is_personal(name))
            allow(held["sgid=6"], name, usual_value(name));
    for (std::string_view name : for_everybody)
        for (const char* group : {"sgid=7", "sgid=8"})
            allow(held[group], std::string(name), usual_value(name, 25));
    for (const char* name : {"b_channel_modify_name", "b_channel_modify_topic", "b_channel_modify_description",
                             "i_client_kick_from_channel_power", "i_channel_group_member_add_power"})
        allow(held["cgid=5"], name, usual_value(name));
}

// Built at the first call and kept until the process ends, so references to its rows stay good.
const Rows& permission_list()
{
    static const Rows rows = make_list();
    return rows;
}

int permission_id(std::string_view name)
{
    for (const Row& row : permission_list())
        if (arg(row, "permname") == name)
            return int(num(row, "permid"));
    return 0;
}

// The row holds the groups as text: "8,6" gives {6, 8}. Pieces that are no numbers are left out.
std::set<int> groups_of(const Client& client)
{
    std::set<int> groups;
    for (std::string_view id : split(arg(client.row, "client_servergroups"), ','))
        if (const auto group = parse_integer<int>(id))
            groups.insert(*group);
    return groups;
}

// The row must have its database id by now, as that is the key. On the first visit the client's
// own groups are stored; later the stored ones win: with {6, 7} on record, a client that arrives
// with "8" gets "6,7".
void remember_groups(World& world, Client& client)
{
    const int person = int(num(client.row, "client_database_id"));
    const auto [known, is_new] = world.rights.groups.try_emplace(person, groups_of(client));
    std::vector<std::string> ids;
    for (const int group : known->second)
        ids.push_back(to_string(group));
    if (!is_new)
        client.row["client_servergroups"] = join(ids, ",");
}

// A missing holder and a missing permission both count as 0. The keys must be spelled just as in
// `held`, for they are compared as text.
int power(const World& world, const Client& client, std::string_view permission)
{
    const std::string &person = arg(client.row, "client_database_id"), channel = to_string(client.channel);
    // Channel group, person, and person within the present channel; below comes one key for each
    // server group. A client in channel 4 with database id 101 and group 6 asks for "cldbid=101",
    // "cid=4 cldbid=101" and "sgid=6", apart from its channel group.
    std::vector<std::string> holders = {"cgid=" + arg(client.row, "client_channel_group_id"), "cldbid=" + person,
                                        fmt::format("cid={} cldbid={}", channel, person)};
    for (const int group : groups_of(client))
        holders.push_back(fmt::format("sgid={}", group));
    int best = 0;
    for (const std::string& holder : holders) {
        const auto held = world.rights.held.find(holder);
        if (held == world.rights.held.end())
            continue;
        const auto row = held->second.find(std::string(permission));
        const int value = row == held->second.end() ? 0 : int(num(row->second, "permvalue"));
        // A plain maximum would lose -1, which has no limit but is the smaller number. Values of
        // 25, -1 and 75 take `best` from 0 to 25 and then to -1, where it stays.
        best = value == -1 || best == -1 ? -1 : std::max(best, value);
    }
    return best;
}

// Without any talk power the result is 10; 75 stays 75.
int talk_power(const World& world, const Client& client)
{
    return std::max(power(world, client, "i_client_talk_power"), 10);
}

// Compared with 0 rather than tested for more, as -1 has to pass too.
bool may(const World& world, const Client& client, std::string_view permission)
{
    return power(world, client, permission) != 0;
}

// Values of 0 are listed too, so that a client learns what it has lost. The ends of chapters and
// the grants are left out. `power` looks up all holders anew for each row.
Rows own_permissions(const World& world, const Client& client)
{
    Rows rows;
    for (const Row& row : permission_list())
        if (const std::string& name = arg(row, "permname"); !name.empty() && row.contains("permdesc"))
            rows.push_back({{"permid", arg(row, "permid")}, {"permvalue", to_string(power(world, client, name))}});
    return rows;
}

void apply_rights(World& world)
{
    for (const int id : world.real_clients()) {
        const Client& client = world.clients.at(id);
        world.tell(client, "notifyclientneededpermissions", own_permissions(world, client));
        // Talk power is part of the client's row as well; comparing first spares an update when it
        // is the same.
        if (const int talk = talk_power(world, client); talk != num(client.row, "client_talk_power"))
            world.update(id, {{"client_talk_power", to_string(talk)}});
    }
}

} // namespace orvane_yorn::standin
