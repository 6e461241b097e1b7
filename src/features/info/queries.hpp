#pragma once
#include "features/feature.hpp"

// What the commands ask a server. Those that take a `Tab&` send their command at once.
namespace orvane_yorn::features::info {

// The client's "connection_…" figures.
Task<Result<Rows>> connection_figures(Tab& tab, std::int64_t client_id, Loop::Time patience);
Task<Result<Rows>> server_figures(Tab& tab);

// An empty row on a tab that isn't connected.
Task<Result<Row>> fetch_channel_info_row(TabRef tab, std::int64_t channel_id);
// Also stored in the channel's row. When the server doesn't give it, the one that is there.
Task<std::string> fetch_channel_description(TabRef tab, std::int64_t channel_id);
// The tab takes in the answer like any other news of its server.
Later<Result<Rows>> refresh_server_variables(Tab& tab, Loop::Time patience);

} // namespace orvane_yorn::features::info
