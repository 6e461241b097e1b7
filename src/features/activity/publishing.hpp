#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::activity {

// Reads the settings and the list of games, and begins to tell the servers.
void start(App& app);
// Begins to ask that tab's server for what the others do.
void on_connected(App& app, Tab& tab);
void on_row(Tab& tab, const codec::ParsedCommand& item);

extern const Commands publishing_commands;

} // namespace orvane_yorn::features::activity
