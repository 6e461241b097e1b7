/*
 * Gathers the feature's command tables and row handler into one record, and holds the channel
 * check that handlers share.
 */
#include "features/info/info.hpp"

#include "features/info/commands.hpp"
#include "session/node_ids.hpp"

namespace orvane_yorn::features::info {

Result<std::int64_t> connected_channel(const Ctx& ctx, const json& payload)
{
    TRY(ctx.connected_tab());
    if (const auto id = session::tree_channel(text(payload, "channelId")))
        return *id;
    return fail("error.invalid", {{"detail", "Ungültiger Channel"}});
}

// It takes just the addresses of the tables, so their order of initialisation across files doesn't
// matter.
const Feature feature = {
    .name = "info",
    .commands = {&panel_commands, &client_commands, &channel_commands, &server_commands, &statistics_commands,
                 &history_commands},
    .on_row = on_row,
};

} // namespace orvane_yorn::features::info
