#include "features/services/services.hpp"

namespace orvane_yorn::features::services {

const Feature feature = {
    .name = "services",
};

} // namespace orvane_yorn::features::services
