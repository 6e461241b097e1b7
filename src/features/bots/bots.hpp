#pragma once
#include "features/feature.hpp"

// The music bots of a server, their playlists, and who may change them.
namespace orvane_yorn::features::bots {

extern const Feature feature;

} // namespace orvane_yorn::features::bots
