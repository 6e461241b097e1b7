#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::info {

extern const Commands panel_commands, client_commands, channel_commands, server_commands, statistics_commands,
    history_commands;

void on_row(Tab& tab, const codec::ParsedCommand& item);

// The channel that the payload's "channelId" names on a connected tab.
Result<std::int64_t> connected_channel(const Ctx& ctx, const json& payload);

} // namespace orvane_yorn::features::info
