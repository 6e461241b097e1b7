#pragma once
#include "features/feature.hpp"

// Identities and bookmarks.
namespace orvane_yorn::features::profiles {

extern const Feature feature;

} // namespace orvane_yorn::features::profiles
