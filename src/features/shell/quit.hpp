#pragma once
#include "features/feature.hpp"

// The way the program ends: while a tab is busy, only after the page has asked the user.
namespace orvane_yorn::features::shell {

void answer_quit(App& app, bool quit);
void on_main_window_event(App& app, const desktop::WindowEvent& event);

} // namespace orvane_yorn::features::shell
