#pragma once
#include "features/feature.hpp"

// Two small documents of the user's choices.
namespace orvane_yorn::features::shell {

bool starts_hidden(const App& app);
Reply get_autostart(const Ctx& ctx, const json& payload);
Task<Reply> set_autostart(Ctx ctx, json payload);

Reply get_status_bar_preferences(const Ctx& ctx, const json& payload);
Task<Reply> patch_status_bar_preferences(Ctx ctx, json payload);

} // namespace orvane_yorn::features::shell
