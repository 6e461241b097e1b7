#pragma once
#include "features/feature.hpp"

// Updates and the public server list.
namespace orvane_yorn::features::services {

extern const Feature feature;

} // namespace orvane_yorn::features::services
