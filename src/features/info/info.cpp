#include "features/info/info.hpp"

#include "features/info/commands.hpp"
#include "session/node_ids.hpp"

namespace orvane_yorn::features::info {

Result<std::int64_t> connected_channel(const Ctx& ctx, const json& payload)
{
    if (!ctx.connected_tab())
        return not_connected();
    if (const auto id = session::tree_channel(text(payload, "channelId")))
        return *id;
    return fail("error.invalid", {{"detail", "Ungültiger Channel"}});
}

const Feature feature = {
    .name = "info",
    .commands =
        {
            {"connection:select-node", select_node},
            {"connection:get-user-info", get_user_info},
            {"connection:get-channel-info", get_channel_info},
            {"connection:refresh-user-info", refresh_user_info},
            {"connection:refresh-channel-info", refresh_channel_info},
            {"connection:set-away", set_away},
            {"connection:set-client-talker", set_client_talker},
            {"connection:request-talk-power", request_talk_power},
            {"connection:set-own-channel-commander", set_own_channel_commander},
            {"connection:edit-client-description", edit_client_description},
            {"connection:set-client-channel-group", set_client_channel_group},
            {"connection:send-private-chat-status", send_private_chat_status},
            {"connection:subscribe-channel", subscribe_channel},
            {"connection:subscribe-all-channels", subscribe_all},
            {"connection:get-channel-edit-details", get_channel_edit_details},
            {"connection:edit-channel", edit_channel},
            {"connection:create-channel", create_channel},
            {"connection:move-channel", move_channel},
            {"connection:move-channels", move_channels},
            {"connection:get-editable-server-properties", get_editable_server_properties},
            {"connection:edit-server", edit_server},
            {"connection:get-server-connection-info", get_server_connection_info},
            {"connection:get-client-connection-info", get_client_connection_info},
            {"chat:get-messages", get_messages},
            {"chat:delete-channel-message", delete_channel_message},
        },
    .on_row = on_row,
};

} // namespace orvane_yorn::features::info
