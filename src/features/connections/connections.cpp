#include "features/connections/connections.hpp"

namespace orvane_yorn::features::connections {

const Feature feature = {
    .name = "connections",
};

} // namespace orvane_yorn::features::connections
