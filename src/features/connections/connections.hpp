#pragma once
#include "features/feature.hpp"

// Opening and closing tabs, and what the user does on a server.
namespace orvane_yorn::features::connections {

extern const Feature feature;

} // namespace orvane_yorn::features::connections
