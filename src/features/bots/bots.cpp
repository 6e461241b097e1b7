#include "features/bots/bots.hpp"

#include "features/bots/commands.hpp"

namespace orvane_yorn::features::bots {

const Feature feature = {
    .name = "bots",
    .commands =
        {
            {"connection:get-bot-info", get_bot_info},
            {"connection:load-bot-info", load_bot_info},
            {"bot:refresh", refresh_bot},
            {"bot:create", create},
            {"bot:delete", remove},
            {"bot:rename", rename},
            {"bot:player-action", player_action},
            {"bot:seek", seek},
            {"bot:set-volume", set_volume},
            {"bot:get-settings", get_settings},
            {"bot:edit-settings", edit_settings},
            {"bot:select-track", select_track},
            {"bot:add-song", add_song},
            {"bot:add-file-song", add_file_song},
            {"bot:remove-song", remove_song},
            {"bot:playlist-list", playlist_list},
            {"bot:playlist-create", playlist_create},
            {"bot:playlist-delete", playlist_delete},
            {"bot:playlist-info", playlist_info},
            {"bot:playlist-edit", playlist_edit},
            {"bot:get-permissions", get_permissions},
            {"bot:set-permission", set_permission},
            {"bot:list-permission-clients", list_permission_clients},
            {"bot:playlist-permissions", playlist_permissions},
            {"bot:playlist-set-permission", playlist_set_permission},
            {"bot:playlist-permission-clients", playlist_permission_clients},
        },
    .on_row = on_row,
};

} // namespace orvane_yorn::features::bots
