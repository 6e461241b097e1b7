#pragma once
#include "features/feature.hpp"

// The talk key, whispers, and what becomes of both when the page that heard a key go down can't hear it go up.
namespace orvane_yorn::features::audio {

extern const Commands key_commands;
void keep_keys(App& app, const desktop::WindowEvent& event);

} // namespace orvane_yorn::features::audio
