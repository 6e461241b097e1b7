#pragma once
#include "features/media/state.hpp"

// The own broadcasts, and watching those of others.
namespace orvane_yorn::features::media {

extern const Commands broadcast_commands;

// The own client is in another channel now: its broadcasts are announced there.
Task<> broadcast_again(TabRef tab);

} // namespace orvane_yorn::features::media
