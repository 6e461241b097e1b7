#pragma once
#include "features/bots/panel.hpp"

namespace orvane_yorn::features::bots {

extern const Commands control_commands, playlist_commands, permission_commands;

// The first row about that playlist, as the server has it now; empty when it says nothing. It is remembered.
Task<Result<Row>> fetch_playlist_info(Ctx ctx, std::int64_t playlist);

// From the payload's "playlistId".
Result<std::int64_t> playlist_in(const json& payload);

} // namespace orvane_yorn::features::bots
