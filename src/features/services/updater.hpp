#pragma once
#include "features/feature.hpp"

// What the updater's window asks for.
namespace orvane_yorn::features::services {

extern const Commands update_commands;

} // namespace orvane_yorn::features::services
