#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::permissions {

// The page's commands.
extern const Commands value_commands;

} // namespace orvane_yorn::features::permissions
