#pragma once
#include "features/feature.hpp"

// What the user does on a server. None of these changes the tree: the server's notification does.
namespace orvane_yorn::features::connections {

// As much as a server takes for the reason of a kick or a goodbye.
inline constexpr std::size_t longest_reason = 255;

extern const Commands action_commands;

} // namespace orvane_yorn::features::connections
