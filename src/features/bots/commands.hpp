#pragma once
#include "features/bots/panel.hpp"
#include "features/exec.hpp"

namespace orvane_yorn::features::bots {

// control.cpp
Task<Reply> get_bot_info(Ctx ctx, json payload);
Task<Reply> load_bot_info(Ctx ctx, json payload);
Task<Reply> refresh_bot(Ctx ctx, json payload);
Task<Reply> create(Ctx ctx, json payload);
Task<Reply> remove(Ctx ctx, json payload);
Task<Reply> rename(Ctx ctx, json payload);
Task<Reply> player_action(Ctx ctx, json payload);
Task<Reply> seek(Ctx ctx, json payload);
Task<Reply> set_volume(Ctx ctx, json payload);
Task<Reply> get_settings(Ctx ctx, json payload);
Task<Reply> edit_settings(Ctx ctx, json payload);

// playlists.cpp
Task<Reply> select_track(Ctx ctx, json payload);
Task<Reply> add_song(Ctx ctx, json payload);
Task<Reply> add_file_song(Ctx ctx, json payload);
Task<Reply> remove_song(Ctx ctx, json payload);
Task<Reply> playlist_list(Ctx ctx, json payload);
Task<Reply> playlist_create(Ctx ctx, json payload);
Task<Reply> playlist_delete(Ctx ctx, json payload);
Task<Reply> playlist_info(Ctx ctx, json payload);
Task<Reply> playlist_edit(Ctx ctx, json payload);

// permissions.cpp
Task<Reply> get_permissions(Ctx ctx, json payload);
Task<Reply> set_permission(Ctx ctx, json payload);
Task<Reply> list_permission_clients(Ctx ctx, json payload);
Task<Reply> playlist_permissions(Ctx ctx, json payload);
Task<Reply> playlist_set_permission(Ctx ctx, json payload);
Task<Reply> playlist_permission_clients(Ctx ctx, json payload);

// The first row about that playlist, as the server has it now; empty when it says nothing. It is remembered.
Task<Result<Row>> fetch_playlist_info(Ctx ctx, std::int64_t playlist);

// From the payload's "playlistId".
Result<std::int64_t> playlist_in(const json& payload);

} // namespace orvane_yorn::features::bots
