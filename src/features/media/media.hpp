#pragma once
#include "features/feature.hpp"

// The "media:" commands: video broadcasts and their signalling, and watching together. The pictures themselves travel
// between the page and the video thread.
namespace orvane_yorn::features::media {

extern const Feature feature;

// Whether the user shows a screen or a camera on any server; and the end of it, also when the page hangs.
bool is_sharing(App& app);
void stop_sharing(App& app);

} // namespace orvane_yorn::features::media
