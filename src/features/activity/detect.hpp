#pragma once
#include "features/activity/games.hpp"
#include "features/activity/record.hpp"
#include "runtime/task.hpp"

namespace orvane_yorn::features::activity {

// The first running program of the user's that is a game. Blocks: it reads the whole process table.
std::optional<Activity> running_game(const Catalog& catalog);

// What the music player plays; nothing when it is silent, or can't be asked.
Task<std::optional<Activity>> playing_music();

} // namespace orvane_yorn::features::activity
