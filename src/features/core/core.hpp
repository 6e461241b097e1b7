#pragma once
#include "features/feature.hpp"

// Small commands of the program itself: language, file dialogs, folders.
namespace orvane_yorn::features::core {

extern const Feature feature;

} // namespace orvane_yorn::features::core
