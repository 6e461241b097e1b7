#pragma once
#include "features/feature.hpp"

// The "voice:" commands.
namespace orvane_yorn::features::audio {

extern const Feature feature;

} // namespace orvane_yorn::features::audio
