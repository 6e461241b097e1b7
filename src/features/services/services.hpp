#pragma once
#include "features/feature.hpp"

// The update channel, the public server list and the forum login.
namespace orvane_yorn::features::services {

extern const Feature feature;

} // namespace orvane_yorn::features::services
