#pragma once
#include "features/feature.hpp"

// Which game the user plays or what music he hears, as others on the same servers see it, and what they do.
namespace orvane_yorn::features::activity {

extern const Feature feature;

} // namespace orvane_yorn::features::activity
