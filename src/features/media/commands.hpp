#pragma once
#include "features/feature.hpp"

// The tables of this feature's commands, and what its files need of each other.
namespace orvane_yorn::features::media {

extern const Commands broadcast_commands, permission_commands, road_commands, signalling_commands, watch_commands;

void on_row(Tab& tab, const codec::ParsedCommand& item);
void on_connected(App& app, Tab& tab);
void on_lost(App& app, Tab& tab);

// The own client is in another channel now: its broadcasts are announced there.
Task<> broadcast_again(TabRef tab);
// The window is gone, or its page begins anew: it watches and shares nothing any more.
void leave_all(App& app, const std::string& window);

// What the page gets for a plugin command; nothing when it isn't one of ours or breaks the rules.
std::optional<json> watch_event(const Row& row, std::int64_t now_ms);
// The same for somebody who has gone without a word. `person` is an earlier event of theirs.
json watch_goodbye(json person, std::int64_t now_ms);

} // namespace orvane_yorn::features::media
