#include "features/audio/audio.hpp"

namespace orvane_yorn::features::audio {

const Feature feature = {
    .name = "audio",
};

} // namespace orvane_yorn::features::audio
