#pragma once
#include "features/permissions/readers.hpp"

// The tables of this feature's commands, and what its files need of each other.
namespace orvane_yorn::features::permissions {

extern const Commands group_commands, member_commands, value_commands;

// A row about a group, after the tab has taken it in.
void note_group(Tab& tab, const Family& family, const Row& row);

// Whether the group with that number is the one that the user saw, as the server knows it now.
Task<Result<>> is_still_group(TabRef tab, json payload, const Family* family, std::int64_t id);

// The tree shows some of a group's permissions. The server tells of a change only later, if at all.
void show_group_value(Tab& tab, const Subject& subject, std::string_view permission, double value);

} // namespace orvane_yorn::features::permissions
