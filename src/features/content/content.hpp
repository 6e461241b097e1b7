#pragma once
#include "features/feature.hpp"

// Sound packs, themes, the catalog that offers them, and previews of links.
namespace orvane_yorn::features::content {

extern const Feature feature;

} // namespace orvane_yorn::features::content
