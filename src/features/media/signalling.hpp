#pragma once
#include "features/feature.hpp"

// Carries session descriptions and candidates between a window and the server. Each command is queued when its call
// comes in, so none overtakes another.
namespace orvane_yorn::features::media {

Task<Reply> send_description(Ctx ctx, json payload);
Task<Reply> send_candidate(Ctx ctx, json payload);
Task<Reply> reset_session(Ctx ctx, json payload);

// The window is gone, or its page begins anew: it watches and shares nothing any more.
void leave_all(App& app, const std::string& window);

} // namespace orvane_yorn::features::media
