#pragma once
#include "features/feature.hpp"

// The icon in the notification area, with its tooltip and menu.
namespace orvane_yorn::features::shell {

// A desktop's own may come up later than this program, and comes back when it is started anew.
inline constexpr Loop::Time slowest_panel = 15s;

// The value tells whether the desktop shows it.
Later<bool> start_tray(App& app);
void on_tray(App& app, const desktop::TrayEvent& event);
bool is_in_tray(App& app);

// Into the tray; where there is none to bring it back from, into the task bar.
void hide_main_window(App& app);

extern const Commands tray_commands;

} // namespace orvane_yorn::features::shell
