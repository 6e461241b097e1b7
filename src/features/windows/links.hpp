#pragma once
#include "features/feature.hpp"

// Where links go: those that are clicked in a window, and the connect links that the program is started with.
namespace orvane_yorn::features::windows {

extern const Commands link_commands;

// A link that a window of the page may not follow itself.
void route_external(App& app, std::string_view address);
void on_preview_event(App& app, const desktop::WindowEvent& event);
void take_launch_links(App& app, const std::vector<std::string>& arguments, bool again);

} // namespace orvane_yorn::features::windows
