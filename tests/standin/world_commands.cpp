/*
 * Finds a client's command by name in the tables of the other modules and runs it. carry_out
 * checks the name first, then the permission, then the ids that the command's entry lists, so a
 * handler can rely on those ids. Request gives the handlers the sender and the properties in the
 * shapes they need.
 */
#include "standin/world_commands.hpp"

#include <algorithm>

namespace orvane_yorn::standin {
namespace {

// The answer points into a constant table, so it stays valid. If two tables shared a name, the
// earlier one would win.
const Known* find_command(std::string_view name)
{
    for (const auto* table : {&acting_commands, &asking_commands, &ban_commands, &file_commands, &group_commands,
                              &music_commands, &record_commands, &video_commands})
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
    // Works on a copy, since the handler may still need the whole row.
    Row chosen = row;
    std::erase_if(chosen, [&](const auto& entry) { return !entry.first.starts_with(prefix); });
    return chosen;
}

Result<> carry_out(std::string_view name, const Request& request)
{
    const Known* command = find_command(name);
    if (!command)
        return fail(verbatim("command not found", 256));
    if (!command->permission.empty() && !may(request.world, request.sender, command->permission))
        return fail(verbatim("insufficient client permissions", missing_permission));
    const World& world = request.world;
    for (std::string_view property : command->ids) {
        const int id = request.number(property);
        if (property == "cid" && !world.channels.contains(id))
            return fail(verbatim("invalid channelID", 768));
        // A client in channel 0 is refused like an unknown one, although it has an entry.
        if (property == "clid" && (!world.clients.contains(id) || world.clients.at(id).channel == 0))
            return fail(verbatim("invalid clientID", 512));
    }
    return command->run(request);
}

int permission_for(std::string_view command)
{
    const Known* known = find_command(command);
    // "clientmove" is answered by name, whatever its table entry says.
    return permission_id(command == "clientmove" ? "i_client_move_power" : known ? known->permission : "");
}

} // namespace orvane_yorn::standin
