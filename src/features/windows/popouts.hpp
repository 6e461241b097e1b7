#pragma once
#include "features/feature.hpp"

// Windows that the main window's page opens and draws into.
namespace orvane_yorn::features::windows {

extern const Commands popout_commands;
void on_popout_event(App& app, const desktop::WindowEvent& event);

} // namespace orvane_yorn::features::windows
