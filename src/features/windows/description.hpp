#pragma once
#include "features/feature.hpp"

// The editor of a channel's description, and its preview in the other windows.
namespace orvane_yorn::features::windows {

Reply open_description(const Ctx& ctx, const json& payload);
Reply get_description_state(const Ctx& ctx, const json& payload);
Reply preview_description(const Ctx& ctx, const json& payload);
Reply apply_description(const Ctx& ctx, const json& payload);
Reply clear_description_preview(const Ctx& ctx, const json& payload);

void description_closed(App& app);

} // namespace orvane_yorn::features::windows
