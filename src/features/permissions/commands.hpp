#pragma once
#include "features/permissions/readers.hpp"

// The tables of this feature's commands, and what its files need of each other.
namespace orvane_yorn::features::permissions {

extern const Commands group_commands, member_commands, value_commands;

// A row about a group, after the tab has taken it in.
void note_group(Tab& tab, const Family& family, const Row& row);

// The tree shows some of a group's permissions. The server tells of a change only later, if at all.
void show_group_value(Tab& tab, const Subject& subject, std::string_view permission, double value);

} // namespace orvane_yorn::features::permissions
