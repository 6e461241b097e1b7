/*
 * Bundles the bots' three command tables and their row handler into one feature.
 */
#include "features/bots/bots.hpp"

#include "features/bots/commands.hpp"

namespace orvane_yorn::features::bots {

const Feature feature = {
    .name = "bots",
    .commands = {&control_commands, &playlist_commands, &permission_commands},
    .on_row = on_row,
};

} // namespace orvane_yorn::features::bots
