#pragma once
#include "features/feature.hpp"

// Imports from the earlier client, Orvane 2. Nothing is written into its folder.
namespace orvane_yorn::features::profiles::legacy {

extern const Commands commands;

} // namespace orvane_yorn::features::profiles::legacy
