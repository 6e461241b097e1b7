#pragma once
#include "standin/world.hpp"

namespace orvane_yorn::standin {

inline constexpr int missing_permission = 2568;

// One row of a client's command.
struct Request {
    World& world;
    Client& sender;
    Row row;

    int number(std::string_view property) const { return int(num(row, property)); }
    // "invoker…": who did it, as notifications say it.
    Row invoker() const;
    // The properties whose names begin like this.
    Row properties(std::string_view prefix) const;
    // Without a name, as the rows of a reply.
    void answer(std::string_view name, const Rows& rows) const { world.answer(sender, name, rows); }
};

struct Known {
    std::string_view name;
    Result<> (*run)(const Request&);
    // These properties have to name a channel ("cid") or a client ("clid") of the server.
    std::vector<std::string_view> ids;
    // Commands without one are open to all.
    std::string_view permission;
};

extern const std::vector<Known> acting_commands, asking_commands, ban_commands, file_commands, group_commands,
    music_commands, record_commands, video_commands;

// A row for each; nothing at all is an error.
Result<> list(const Request& request, std::string_view name, const Rows& rows);
// The connected client with that "cldbid".
Client* by_database_id(const Request& request);
void change_server_group(const Request& request, Client& client, const std::string& group, bool added);

Result<> carry_out(std::string_view name, const Request& request);

// The id of the permission that the command needs.
int permission_for(std::string_view command);

} // namespace orvane_yorn::standin
