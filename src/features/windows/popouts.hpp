#pragma once
#include "features/feature.hpp"

// Windows that the main window's page opens and draws into.
namespace orvane_yorn::features::windows {

Reply set_video_mode(const Ctx& ctx, const json& payload);
void on_popout_event(App& app, const desktop::WindowEvent& event);

} // namespace orvane_yorn::features::windows
