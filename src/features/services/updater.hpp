#pragma once
#include "features/feature.hpp"

// What the updater's window asks for.
namespace orvane_yorn::features::services {

extern const Commands update_commands;
void clear_unfinished_updates(App& app);

} // namespace orvane_yorn::features::services
