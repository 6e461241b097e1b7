// Groups, their members, and permissions.
#include "base/text.hpp"
#include "standin/world_commands.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace orvane_yorn::standin {
namespace {

using std::to_string;

// What differs between server groups and channel groups: the property that holds the id, the list
// in World, and the notification that tells it. With these as a parameter, the same handlers serve
// both.
struct Family {
    const char* id;
    Rows World::* groups;
    const char* list;
};
constexpr Family of_server = {"sgid", &World::server_groups, "notifyservergrouplist"};
constexpr Family of_channels = {"cgid", &World::channel_groups, "notifychannelgrouplist"};

// Ids are compared as text. The pointer goes into the vector of groups, so it must not be kept
// while groups are added or erased.
Row* find(const Request& request, const Family& family, const std::string& id)
{
    Rows& groups = request.world.*family.groups;
    const auto found = std::ranges::find_if(groups, [&](const Row& row) { return arg(row, family.id) == id; });
    return found == groups.end() ? nullptr : &*found;
}

std::unexpected<Error> no_such_group()
{
    return fail(verbatim("invalid group ID", 2560));
}

// Sends the whole list again after a change, not just the group that changed.
void tell_groups(const Request& request, const Family& family)
{
    for (const int id : request.world.real_clients())
        request.world.tell(request.world.clients.at(id), family.list, request.world.*family.groups);
}

// Answers its id; 0 when that name is taken.
int found_group(const Request& request, const Family& family)
{
    Rows& groups = request.world.*family.groups;
    const std::string& name = arg(request.row, "name");
    // The same name may exist once for each type, and a missing type counts as "1".
    const std::string type = request.row.contains("type") ? arg(request.row, "type") : "1";
    int last = 0;
    for (const Row& row : groups) {
        if (arg(row, "name") == name && arg(row, "type") == type)
            return 0;
        // Collects the highest id for the new group: after 6 and 8 comes 9. If the highest group
        // is deleted, its number is given out again, so delete_group has to clear what was stored
        // under it.
        last = std::max(last, int(num(row, family.id)));
    }
    groups.push_back({{family.id, to_string(last + 1)},
                      {"name", name},
                      {"type", type},
                      {"iconid", "0"},
                      {"savedb", "1"},
                      {"sortid", "0"},
                      {"namemode", "0"}});
    return last + 1;
}

// The family is a template argument and not a parameter, so that each instance has the plain
// signature that Known::run takes.
template <const Family& family> Result<> list_groups(const Request& request)
{
    return list(request, family.list, request.world.*family.groups);
}

template <const Family& family> Result<> add_group(const Request& request)
{
    const int id = found_group(request, family);
    if (id == 0)
        return fail(verbatim("database duplicate entry", 1282));
    tell_groups(request, family);
    // The reply is a single row without a name, holding the new id.
    return list(request, "", {{{family.id, to_string(id)}}});
}

// Onto group 0 makes a new one.
template <const Family& family> Result<> copy_group(const Request& request)
{
    // The two ids arrive with a letter before the usual property: "ssgid" and "tsgid" for server
    // groups, "scgid" and "tcgid" for channel groups.
    const std::string source = arg(request.row, std::string("s") + family.id);
    std::string target = arg(request.row, std::string("t") + family.id);
    // Both are checked before anything is created, so a wrong source leaves no new group behind.
    if (!find(request, family, source) || (target != "0" && !find(request, family, target)))
        return no_such_group();
    const bool is_new = target == "0";
    if (is_new) {
        const int id = found_group(request, family);
        if (id == 0)
            return fail(verbatim("database duplicate entry", 1282));
        target = to_string(id);
    }
    auto& held = request.world.rights.held;
    // Replaces the permissions of the target and does not merge them. The keys look like "sgid=6",
    // the form that holder_of builds.
    held[fmt::format("{}={}", family.id, target)] = held[fmt::format("{}={}", family.id, source)];
    tell_groups(request, family);
    apply_rights(request.world);
    // Only a new group has an id that the client does not know yet.
    return is_new ? list(request, "", {{{family.id, target}}}) : Result<>();
}

template <const Family& family> Result<> rename_group(const Request& request)
{
    Row* group = find(request, family, arg(request.row, family.id));
    if (!group)
        return no_such_group();
    (*group)["name"] = arg(request.row, "name");
    tell_groups(request, family);
    return {};
}

template <const Family& family> Result<> delete_group(const Request& request)
{
    World& world = request.world;
    const std::string& id = arg(request.row, family.id);
    if (!find(request, family, id))
        return no_such_group();
    // Compared by content through string_view, as two char pointers would be compared by address.
    // Only server groups have their members in rights.groups.
    if (std::string_view(family.id) == "sgid") {
        for (auto& [client_id, client] : world.clients)
            if (groups_of(client).contains(request.number(family.id)))
                change_server_group(request, client, id, false);
        // The loop above reaches only connected clients; this one removes the group from the
        // stored memberships, those of absent people included.
        for (auto& [person, groups] : world.rights.groups)
            groups.erase(request.number(family.id));
    }
    std::erase_if(world.*family.groups, [&](const Row& row) { return arg(row, family.id) == id; });
    // Otherwise a later group with the same number would start with these permissions.
    world.rights.held.erase(fmt::format("{}={}", family.id, id));
    tell_groups(request, family);
    return {};
}

Result<> list_members(const Request& request)
{
    const int group = request.number("sgid");
    if (!find(request, of_server, arg(request.row, "sgid")))
        return no_such_group();
    Rows rows;
    // Goes over the known visitors and not the connected clients, so absent members are listed
    // too.
    for (const auto& [id, visitor] : request.world.records.visitors) {
        // Looked up with find, which adds no empty entry for visitors without groups.
        const auto known = request.world.rights.groups.find(id);
        if (known != request.world.rights.groups.end() && known->second.contains(group))
            rows.push_back({{"cldbid", to_string(id)},
                            {"client_nickname", arg(visitor, "client_nickname")},
                            {"client_unique_identifier", arg(visitor, "client_unique_identifier")},
                            {"cluid", arg(visitor, "client_unique_identifier")}});
    }
    if (!rows.empty())
        rows.front()["sgid"] = to_string(group);
    return list(request, "notifyservergroupclientlist", rows);
}

// One handler for adding and removing. The database id is looked for among the visitors, so the
// person need not be connected.
template <bool added> Result<> change_member(const Request& request)
{
    World& world = request.world;
    const int person = request.number("cldbid"), group = request.number("sgid");
    if (!find(request, of_server, arg(request.row, "sgid")))
        return no_such_group();
    if (!world.records.visitors.contains(person))
        return fail(verbatim("invalid clientID", 512));
    auto& groups = world.rights.groups[person];
    // One comparison covers both needless cases: adding someone who is a member (true and true)
    // and removing someone who is not (false and false).
    if (groups.contains(group) == added)
        return added ? fail(verbatim("duplicate entry", 2561)) : fail(verbatim("empty result set", 2563));
    // For a connected client the change goes through change_server_group; for an absent one only
    // the stored set is changed.
    if (Client* client = by_database_id(request))
        change_server_group(request, *client, arg(request.row, "sgid"), added);
    else if (added)
        groups.insert(group);
    else
        groups.erase(group);
    return {};
}

// Whose permissions a command is about.
std::string holder_of(const Request& request)
{
    // Builds the key into rights.held from the ids that are present, in this fixed order:
    // "sgid=6", or "cid=4 cldbid=9" for a client in a channel. permission_overview writes the same
    // keys by hand, so order and spacing must agree.
    std::vector<std::string> ids;
    for (const char* id : {"sgid", "cgid", "cid", "cldbid"})
        if (request.row.contains(id))
            ids.push_back(fmt::format("{}={}", id, request.number(id)));
    return join(ids, " ");
}

// Checks groups and people, but not "cid", which the entries of the channel commands have
// carry_out check. Later steps rely on it: show_in_group uses the group it finds without testing
// for null.
Result<> check_holder(const Request& request)
{
    for (const Family* family : {&of_server, &of_channels})
        if (request.row.contains(family->id) && !find(request, *family, arg(request.row, family->id)))
            return no_such_group();
    if (request.row.contains("cldbid") && !request.world.records.visitors.contains(request.number("cldbid")))
        return fail(verbatim("invalid clientID", 512));
    return {};
}

// notifychannelclientpermlist …
std::string permission_list_of(const Request& request)
{
    // Decided by the ids in the request, not by the command's name. A "cid" together with a
    // "cldbid" gives notifychannelclientpermlist, and a "cldbid" alone gives notifyclientpermlist.
    auto has = [&](const char* id) { return request.row.contains(id); };
    const char* whose = has("sgid") ? "servergroup"
        : has("cgid")               ? "channelgroup"
        : !has("cid")               ? "client"
        : has("cldbid")             ? "channelclient"
                                    : "channel";
    return fmt::format("notify{}permlist", whose);
}

Result<> list_permissions(const Request& request)
{
    if (Result<> holder = check_holder(request); !holder)
        return holder;
    Rows rows;
    // A holder without permissions gives no rows, which list answers with an error.
    for (const auto& [name, row] : request.world.rights.held[holder_of(request)])
        rows.push_back(row);
    // The ids stand only in the first row.
    for (const char* id : {"sgid", "cgid", "cid", "cldbid"})
        if (!rows.empty() && request.row.contains(id))
            rows.front()[id] = arg(request.row, id);
    return list(request, permission_list_of(request), rows);
}

// The tree shows these of a group.
void show_in_group(const Request& request, const std::string& permission, const std::string& value)
{
    // Three permissions are also columns of the group's own row, so a change to one has to be
    // copied there and the list sent again.
    static const std::map<std::string_view, const char*> shown = {
        {"i_icon_id", "iconid"}, {"i_group_sort_id", "sortid"}, {"i_group_show_name_in_tree", "namemode"}};
    const auto property = shown.find(permission);
    // Does nothing for other permissions, or when the request names no group.
    for (const Family* family : {&of_server, &of_channels})
        if (property != shown.end() && request.row.contains(family->id)) {
            (*find(request, *family, arg(request.row, family->id)))[property->second] = value;
            tell_groups(request, *family);
        }
}

template <bool set> Result<> change_permission(const Request& request)
{
    if (Result<> holder = check_holder(request); !holder)
        return holder;
    const std::string& name = arg(request.row, "permsid");
    // An id of 0 means that no permission has this name.
    if (permission_id(name) == 0)
        return fail(verbatim("invalid permission ID", 2562));
    auto& held = request.world.rights.held[holder_of(request)];
    // The request may leave out the two flags, so they start as "0". The prefix "perm" takes over
    // the name, the value and the flags, but not the ids of the holder.
    if (set)
        held[name] = with({{"permnegated", "0"}, {"permskip", "0"}}, request.properties("perm"));
    else if (held.erase(name) == 0)
        return fail(verbatim("database empty result set", 1281));
    // A removed permission is shown as "0", the value that found_group gives these columns at
    // first.
    show_in_group(request, name, set ? arg(request.row, "permvalue") : "0");
    // Comes after the change to held, so that the new permissions are what gets applied.
    apply_rights(request.world);
    return {};
}

// "t" says what gives the permission: 0 a server group, 1 the client, 2 the channel, 3 a channel group, 4 the client in
// that channel.
Result<> permission_overview(const Request& request)
{
    const std::string &person = arg(request.row, "cldbid"), &channel = arg(request.row, "cid");
    struct Source {
        int type;
        std::string id1, id2, holder;
    };
    // For person 9 in channel 4 the holders are "cldbid=9", "cid=4" and "cid=4 cldbid=9", the keys
    // that holder_of makes.
    std::vector<Source> sources = {{1, person, "0", "cldbid=" + person},
                                   {2, channel, "0", "cid=" + channel},
                                   {4, channel, person, fmt::format("cid={} cldbid={}", channel, person)}};
    // The channel group stands in the row of a connected client, so this part needs one.
    if (const Client* client = by_database_id(request)) {
        const std::string& group = arg(client->row, "client_channel_group_id");
        sources.push_back({3, channel, group, "cgid=" + group});
        for (const int id : groups_of(*client))
            sources.push_back({0, to_string(id), "0", fmt::format("sgid={}", id)});
    }
    Rows rows;
    // One row for each permission of each source. The same permission can therefore appear several
    // times, with "t" and the two ids telling the sources apart.
    for (const Source& source : sources)
        for (const auto& [name, row] : request.world.rights.held[source.holder])
            rows.push_back({{"t", to_string(source.type)},
                            {"id1", source.id1},
                            {"id2", source.id2},
                            {"p", to_string(permission_id(name))},
                            {"v", arg(row, "permvalue")},
                            {"n", arg(row, "permnegated")},
                            {"s", arg(row, "permskip")}});
    return list(request, "notifypermoverview", rows);
}

Result<> own_permission(const Request& request)
{
    const std::string& name = arg(request.row, "permsid");
    // Asks for what the sender effectively has, and not for the entry of a single holder in held.
    int value = power(request.world, request.sender, name);
    if (name == "i_video_max_kbps" && value == 0)
        value = -1; // no group of this server limits video
    return list(request, "",
                {{{"permsid", name}, {"permid", to_string(permission_id(name))}, {"permvalue", to_string(value)}}});
}

} // namespace

// Commands that share a handler differ only in their permission and in the ids that carry_out
// checks, since the handlers tell the holder from the request's row. "cid" is listed for the
// channel commands; groups and people are checked by the handlers themselves.
const std::vector<Known> group_commands = {
    {"permissionlist", [](const Request& it) { return list(it, "notifypermissionlist", permission_list()); }},
    {"permget", own_permission, {}, "b_client_permissionoverview_view"},
    {"permoverview", permission_overview, {}, "b_client_permissionoverview_view"},

    {"servergrouplist", list_groups<of_server>, {}, "b_virtualserver_servergroup_list"},
    {"servergroupadd", add_group<of_server>, {}, "b_virtualserver_servergroup_create"},
    {"servergroupcopy", copy_group<of_server>, {}, "b_virtualserver_servergroup_create"},
    {"servergrouprename", rename_group<of_server>, {}, "i_server_group_modify_power"},
    {"servergroupdel", delete_group<of_server>, {}, "b_virtualserver_servergroup_delete"},
    {"servergroupclientlist", list_members, {}, "b_virtualserver_servergroup_client_list"},
    {"servergroupaddclient", change_member<true>, {}, "i_server_group_member_add_power"},
    {"servergroupdelclient", change_member<false>, {}, "i_server_group_member_remove_power"},
    {"channelgrouplist", list_groups<of_channels>, {}, "b_virtualserver_channelgroup_list"},
    {"channelgroupadd", add_group<of_channels>, {}, "b_virtualserver_channelgroup_create"},
    {"channelgroupcopy", copy_group<of_channels>, {}, "b_virtualserver_channelgroup_create"},
    {"channelgrouprename", rename_group<of_channels>, {}, "i_channel_group_modify_power"},
    {"channelgroupdel", delete_group<of_channels>, {}, "b_virtualserver_channelgroup_delete"},

    {"servergrouppermlist", list_permissions, {}, "b_virtualserver_servergroup_permission_list"},
    {"servergroupaddperm", change_permission<true>, {}, "i_permission_modify_power"},
    {"servergroupdelperm", change_permission<false>, {}, "i_permission_modify_power"},
    {"channelgrouppermlist", list_permissions, {}, "b_virtualserver_channelgroup_permission_list"},
    {"channelgroupaddperm", change_permission<true>, {}, "i_permission_modify_power"},
    {"channelgroupdelperm", change_permission<false>, {}, "i_permission_modify_power"},
    {"channelpermlist", list_permissions, {"cid"}, "b_virtualserver_channel_permission_list"},
    {"channeladdperm", change_permission<true>, {"cid"}, "i_permission_modify_power"},
    {"channeldelperm", change_permission<false>, {"cid"}, "i_permission_modify_power"},
    {"clientpermlist", list_permissions, {}, "b_virtualserver_client_permission_list"},
    {"clientaddperm", change_permission<true>, {}, "i_permission_modify_power"},
    {"clientdelperm", change_permission<false>, {}, "i_permission_modify_power"},
    {"channelclientpermlist", list_permissions, {"cid"}, "b_virtualserver_channelclient_permission_list"},
    {"channelclientaddperm", change_permission<true>, {"cid"}, "i_permission_modify_power"},
    {"channelclientdelperm", change_permission<false>, {"cid"}, "i_permission_modify_power"},
};

} // namespace orvane_yorn::standin
