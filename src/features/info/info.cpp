#include "features/info/info.hpp"

namespace orvane_yorn::features::info {

const Feature feature = {
    .name = "info",
};

} // namespace orvane_yorn::features::info
