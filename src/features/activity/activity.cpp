#include "features/activity/activity.hpp"

#include "features/activity/publishing.hpp"

namespace orvane_yorn::features::activity {

const Feature feature = {
    .name = "activity",
    .commands = {&publishing_commands},
    .on_row = on_row,
    .start = start,
    .on_connected = on_connected,
};

} // namespace orvane_yorn::features::activity
