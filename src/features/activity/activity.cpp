#include "features/activity/activity.hpp"

#include "features/activity/publishing.hpp"

namespace orvane_yorn::features::activity {

const Feature feature = {
    .name = "activity",
    .commands =
        {
            {"activity:get-settings", get_settings},
            {"activity:set-settings", set_settings},
            {"activity:get-current", get_current},
        },
    .on_row = on_row,
    .start = start,
    .on_connected = on_connected,
};

} // namespace orvane_yorn::features::activity
