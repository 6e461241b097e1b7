#pragma once
#include "features/feature.hpp"

// How a page reaches the video thread, which runs only while somebody needs it.
namespace orvane_yorn::features::media {

extern const Commands road_commands;

} // namespace orvane_yorn::features::media
