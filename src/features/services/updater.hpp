#pragma once
#include "features/feature.hpp"

// What the updater's window asks for.
namespace orvane_yorn::features::services {

Reply get_channel(const Ctx& ctx, const json& payload);
Task<Reply> set_channel(Ctx ctx, json payload);
Task<Reply> refresh_status(Ctx ctx, json payload);
// Ends the program when it succeeds.
Task<Reply> download_update(Ctx ctx, json payload);

} // namespace orvane_yorn::features::services
