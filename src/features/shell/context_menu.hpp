#pragma once
#include "features/feature.hpp"

// Native menus that the page asks for.
namespace orvane_yorn::features::shell {

Task<Reply> show_context_menu(Ctx ctx, json payload);

} // namespace orvane_yorn::features::shell
