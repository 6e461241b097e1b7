#pragma once
#include "base/row.hpp"

#include <set>

namespace orvane_yorn::standin {

class World;
struct Client;

// Who may do what. Holders go by the ids that commands give them: "sgid=6", "cgid=5", "cid=4", "cldbid=101" or
// "cid=4 cldbid=101".
struct Rights {
    Rights();

    // By the permission's name, rows as permission lists have them. A grant is a permission of its own.
    std::map<std::string, std::map<std::string, Row>> held;
    // The server groups of those who were ever put into one, by database id.
    std::map<int, std::set<int>> groups;
};

// As "permissionlist" has them, with the ends of their chapters in between.
const Rows& permission_list();
// The power that it takes to change a permission is one itself.
std::string grant_of(std::string_view permission);
// 0 when there is none of that name.
int permission_id(std::string_view name);

std::set<int> groups_of(const Client& client);
// Whoever comes back is in the same groups as before.
void remember_groups(World& world, Client& client);
// The highest value that the client's groups, the channel and the client itself have; -1 has no limit.
int power(const World& world, const Client& client, std::string_view permission);
int talk_power(const World& world, const Client& client);
bool may(const World& world, const Client& client, std::string_view permission);
// "permid" with the client's "permvalue", for all permissions.
Rows own_permissions(const World& world, const Client& client);
// After a change: everybody hears what it means for them.
void apply_rights(World& world);

} // namespace orvane_yorn::standin
