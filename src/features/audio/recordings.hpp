/*
 * Declares the table of recording commands, so that features can list it.
 */
#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::audio {

extern const Commands recording_commands;

} // namespace orvane_yorn::features::audio
