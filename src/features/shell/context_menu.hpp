#pragma once
#include "features/feature.hpp"

// Native menus that the page asks for.
namespace orvane_yorn::features::shell {

extern const Commands context_menu_commands;

} // namespace orvane_yorn::features::shell
