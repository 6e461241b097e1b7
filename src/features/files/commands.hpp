#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::files {

// channel_files.cpp
Task<Reply> list_channel_files(Ctx ctx, json payload);
Task<Reply> create_channel_folder(Ctx ctx, json payload);
Task<Reply> delete_channel_file(Ctx ctx, json payload);
Task<Reply> rename_channel_file(Ctx ctx, json payload);

// channel_transfers.cpp
Task<Reply> upload_channel_file(Ctx ctx, json payload);
Task<Reply> download_channel_file(Ctx ctx, json payload);

// icon_commands.cpp
Task<Reply> list_icons(Ctx ctx, json payload);
Reply pick_icon(const Ctx& ctx, const json& payload);
Task<Reply> resolve_icon(Ctx ctx, json payload);
Task<Reply> upload_icon(Ctx ctx, json payload);
Task<Reply> delete_icon(Ctx ctx, json payload);

// avatar_commands.cpp
Task<Reply> upload_avatar(Ctx ctx, json payload);
Task<Reply> delete_avatar(Ctx ctx, json payload);
Task<Reply> resolve_avatar(Ctx ctx, json payload);

// chat_images.cpp
Task<Reply> upload_chat_image(Ctx ctx, json payload);
Task<Reply> fetch_chat_image(Ctx ctx, json payload);

} // namespace orvane_yorn::features::files
