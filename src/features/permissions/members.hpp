#pragma once
#include "features/permissions/readers.hpp"

namespace orvane_yorn::features::permissions {

// The page's commands, for server groups.
extern const Commands member_commands;

} // namespace orvane_yorn::features::permissions
