#pragma once
#include "features/media/state.hpp"

// The own broadcasts, and watching those of others.
namespace orvane_yorn::features::media {

Task<Reply> start_screen(Ctx ctx, json payload);
Task<Reply> start_camera(Ctx ctx, json payload);
Task<Reply> stop_stream(Ctx ctx, json payload);
Task<Reply> configure_broadcast(Ctx ctx, json payload);
Task<Reply> join_broadcast(Ctx ctx, json payload);
Task<Reply> leave_broadcast(Ctx ctx, json payload);
Task<Reply> request_broadcasts(Ctx ctx, json payload);
Reply list_broadcasts(const Ctx& ctx, const json& payload);

// The own client is in another channel now: its broadcasts are announced there.
Task<> broadcast_again(TabRef tab);

} // namespace orvane_yorn::features::media
