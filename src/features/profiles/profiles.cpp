#include "features/profiles/profiles.hpp"

namespace orvane_yorn::features::profiles {

const Feature feature = {
    .name = "profiles",
};

} // namespace orvane_yorn::features::profiles
