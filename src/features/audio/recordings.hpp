#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::audio {

extern const Commands recording_commands;
bool has_unsaved_recording(App& app);

} // namespace orvane_yorn::features::audio
