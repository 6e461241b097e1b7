#pragma once
#include "features/feature.hpp"

// Groups and their members, permission values, the server's list of permissions, and the user's own ones.
namespace orvane_yorn::features::permissions {

extern const Feature feature;

// The client's number in the server's database. An id of 0 or an empty unique id is not known; where both are given,
// they have to mean the same person.
Task<Result<std::int64_t>> client_database_id(TabRef tab, std::int64_t client_id, std::string unique_id);

// Some servers name the permissions of a list by number only. Their rows get the name too, as "permsid".
Task<Rows> with_permission_names(TabRef tab, Rows rows);

// The user's own value, as far as the server has told it; negative means without limit. Servers tell values by numbers
// of their own, so let the number be looked up first: that asks the server at most once.
std::optional<std::int64_t> own_value(Tab& tab, const std::string& permission);
Task<> look_up(TabRef tab, std::vector<std::string> permissions);

} // namespace orvane_yorn::features::permissions
