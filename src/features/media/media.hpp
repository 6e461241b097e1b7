#pragma once
#include "features/feature.hpp"

// The "media:" commands: video broadcasts and their signalling, and watching together. The pictures themselves travel
// between the page and the video thread.
namespace orvane_yorn::features::media {

extern const Feature feature;

} // namespace orvane_yorn::features::media
