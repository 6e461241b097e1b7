#pragma once
#include "features/feature.hpp"

// The files, icons and avatars that a server keeps, and the pictures in its chats.
namespace orvane_yorn::features::files {

extern const Feature feature;

} // namespace orvane_yorn::features::files
