#pragma once
#include "features/feature.hpp"

// What the main window shows, the channel tree in a window of its own, sizes and colours.
namespace orvane_yorn::features::windows {

inline constexpr char tree_label[] = "channel-tree";

Reply get_view_preferences(const Ctx& ctx, const json& payload);
Task<Reply> patch_view_preferences(Ctx ctx, json payload);
Reply open_tree_window(const Ctx& ctx, const json& payload);
Reply close_tree_window(const Ctx& ctx, const json& payload);
Reply get_tree_popout_state(const Ctx& ctx, const json& payload);
Reply set_layout_mode(const Ctx& ctx, const json& payload);
Reply resize_current(const Ctx& ctx, const json& payload);
Reply set_color_scheme(const Ctx& ctx, const json& payload);

// Makes the main window, and the tree's if the last run left it popped out.
void restore_view(App& app);
void tree_window_closed(App& app);

} // namespace orvane_yorn::features::windows
