/*
 * Lets other code reach the table of the identity commands.
 */
#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::profiles::identities {

extern const Commands commands;

} // namespace orvane_yorn::features::profiles::identities
