#pragma once
#include "features/feature.hpp"

// What the main window shows, the channel tree in a window of its own, sizes and colours.
namespace orvane_yorn::features::windows {

inline constexpr char tree_label[] = "channel-tree";

extern const Commands view_commands;

// Makes the main window, and the tree's if the last run left it popped out.
void restore_view(App& app);
void tree_window_closed(App& app);

} // namespace orvane_yorn::features::windows
