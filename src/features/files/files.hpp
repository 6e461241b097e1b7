#pragma once
#include "features/feature.hpp"

// The files, icons and avatars that a server keeps, and the pictures in its chats.
namespace orvane_yorn::features::files {

extern const Feature feature;

// The program ends: what is half downloaded goes from the user's folders.
void end_transfers(App& app);

} // namespace orvane_yorn::features::files
