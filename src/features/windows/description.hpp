#pragma once
#include "features/feature.hpp"

// The editor of a channel's description, and its preview in the other windows.
namespace orvane_yorn::features::windows {

extern const Commands description_commands;

void description_closed(App& app);

} // namespace orvane_yorn::features::windows
