#pragma once
#include "features/exec.hpp"

namespace orvane_yorn::features::info {

// panel.cpp
Reply select_node(const Ctx& ctx, const json& payload);
Reply get_user_info(const Ctx& ctx, const json& payload);
Reply get_channel_info(const Ctx& ctx, const json& payload);
Task<Reply> refresh_user_info(Ctx ctx, json payload);
Task<Reply> refresh_channel_info(Ctx ctx, json payload);

// client_actions.cpp
Task<Reply> set_away(Ctx ctx, json payload);
Task<Reply> set_client_talker(Ctx ctx, json payload);
Task<Reply> request_talk_power(Ctx ctx, json payload);
Task<Reply> set_own_channel_commander(Ctx ctx, json payload);
Task<Reply> edit_client_description(Ctx ctx, json payload);
Task<Reply> set_client_channel_group(Ctx ctx, json payload);
Task<Reply> send_private_chat_status(Ctx ctx, json payload);
Task<Reply> subscribe_channel(Ctx ctx, json payload);
Task<Reply> subscribe_all(Ctx ctx, json payload);

// channels.cpp
Task<Reply> get_channel_edit_details(Ctx ctx, json payload);
Task<Reply> edit_channel(Ctx ctx, json payload);
Task<Reply> create_channel(Ctx ctx, json payload);
Task<Reply> move_channel(Ctx ctx, json payload);
Task<Reply> move_channels(Ctx ctx, json payload);

// server.cpp
Task<Reply> get_editable_server_properties(Ctx ctx, json payload);
Task<Reply> edit_server(Ctx ctx, json payload);

// statistics.cpp
Task<Reply> get_server_connection_info(Ctx ctx, json payload);
Task<Reply> get_client_connection_info(Ctx ctx, json payload);

// history.cpp
Task<Reply> get_messages(Ctx ctx, json payload);
Task<Reply> delete_channel_message(Ctx ctx, json payload);

// notifications.cpp
void on_row(Tab& tab, const codec::ParsedCommand& item);

// The channel that the payload's "channelId" names on a connected tab.
Result<std::int64_t> connected_channel(const Ctx& ctx, const json& payload);

} // namespace orvane_yorn::features::info
