/*
 * Declares the command tables that files.cpp gathers into one feature.
 */
#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::files {

extern const Commands channel_file_commands, transfer_commands, icon_commands, avatar_commands, chat_image_commands;

} // namespace orvane_yorn::features::files
