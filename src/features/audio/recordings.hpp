#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::audio {

Reply start_recording(const Ctx& ctx, const json& payload);
Task<Reply> stop_recording(Ctx ctx, json payload);
bool has_unsaved_recording(App& app);
Reply recording_state(const Ctx& ctx, const json& payload);

} // namespace orvane_yorn::features::audio
