#pragma once
#include "features/feature.hpp"

// What a server knows about itself, its channels and its clients.
namespace orvane_yorn::features::info {

extern const Feature feature;

} // namespace orvane_yorn::features::info
