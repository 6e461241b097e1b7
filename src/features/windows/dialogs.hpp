#pragma once
#include "features/feature.hpp"

// The windows whose route and title come from a payload.
namespace orvane_yorn::features::windows {

extern const Commands dialog_commands;

} // namespace orvane_yorn::features::windows
