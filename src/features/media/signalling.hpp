#pragma once
#include "features/feature.hpp"

// Carries session descriptions and candidates between a window and the server. Each command is queued when its call
// comes in, so none overtakes another.
namespace orvane_yorn::features::media {

extern const Commands signalling_commands;

// The window is gone, or its page begins anew: it watches and shares nothing any more.
void leave_all(App& app, const std::string& window);

} // namespace orvane_yorn::features::media
