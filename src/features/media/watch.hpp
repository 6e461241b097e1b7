#pragma once
#include "features/feature.hpp"

// Watching together: what clients tell each other by plugin commands, and the search for videos.
namespace orvane_yorn::features::media {

extern const Commands watch_commands;

// What the page gets for a plugin command; nothing when it isn't one of ours or breaks the rules.
std::optional<json> watch_event(const Row& row, std::int64_t now_ms);
// The same for somebody who has gone without a word. `person` is an earlier event of theirs.
json watch_goodbye(json person, std::int64_t now_ms);

} // namespace orvane_yorn::features::media
