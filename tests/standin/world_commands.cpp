#include "standin/world_commands.hpp"

#include "base/text.hpp"

#include <algorithm>

namespace orvane_yorn::standin {
namespace {

// A permission's id is its place in this list, from 1.
const std::vector<std::string_view> permissions = {
    "b_virtualserver_modify_name", "b_channel_create_permanent",
    "b_channel_delete_permanent",  "b_channel_modify_parent",
    "b_client_ban_create",         "b_client_modify_description",
    "i_channel_modify_power",      "i_client_kick_from_server_power",
    "i_client_move_power",         "i_group_member_add_power",
    "i_permission_modify_power",
};

const Known* find_command(std::string_view name)
{
    for (const auto* table : {&acting_commands, &asking_commands, &ban_commands, &file_commands, &music_commands,
                              &record_commands, &video_commands})
        if (auto found = std::ranges::find(*table, name, &Known::name); found != table->end())
            return &*found;
    return nullptr;
}

} // namespace

Row Request::invoker() const
{
    return {{"invokerid", std::to_string(sender.id)},
            {"invokername", arg(sender.row, "client_nickname")},
            {"invokeruid", arg(sender.row, "client_unique_identifier")}};
}

Row Request::properties(std::string_view prefix) const
{
    Row chosen = row;
    std::erase_if(chosen, [&](const auto& entry) { return !entry.first.starts_with(prefix); });
    return chosen;
}

Result<> carry_out(std::string_view name, const Request& request)
{
    const Known* command = find_command(name);
    if (!command)
        return fail("command not found", 256);
    if (!command->permission.empty() && !is_admin(request.sender))
        return fail("insufficient client permissions", missing_permission);
    const World& world = request.world;
    for (std::string_view property : command->ids) {
        const int id = request.number(property);
        if (property == "cid" && !world.channels.contains(id))
            return fail("invalid channelID", 768);
        if (property == "clid" && (!world.clients.contains(id) || world.clients.at(id).channel == 0))
            return fail("invalid clientID", 512);
    }
    return command->run(request);
}

bool is_admin(const Client& client)
{
    return std::ranges::count(split(arg(client.row, "client_servergroups"), ','), std::to_string(admin_group)) > 0;
}

int permission_for(std::string_view command)
{
    const Known* known = find_command(command);
    const std::string_view name = command == "clientmove" ? "i_client_move_power" : known ? known->permission : "";
    const auto found = std::ranges::find(permissions, name);
    return found == permissions.end() ? 0 : int(found - permissions.begin()) + 1;
}

Rows permission_names()
{
    Rows rows;
    for (std::string_view name : permissions)
        rows.push_back({{"permid", std::to_string(rows.size() + 1)}, {"permname", std::string(name)}});
    return rows;
}

Rows own_permissions(const Client& client)
{
    Rows rows;
    for (std::string_view name : permissions) {
        const int granted = name.starts_with("b_") ? 1 : 75;
        rows.push_back({{"permid", std::to_string(rows.size() + 1)},
                        {"permvalue", std::to_string(is_admin(client) ? granted : 0)}});
    }
    return rows;
}

} // namespace orvane_yorn::standin
