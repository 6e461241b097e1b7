#pragma once
#include "video/pipeline.hpp"

namespace orvane_yorn::video {

// From BGRx to I420, as VP8 wants it. At most so large, never enlarged, and in its shape. Null when it can't be read.
Sample fitted(GstSample* picture, int width, int height);

struct Preview {
    int width = 0, height = 0;
    std::string rgba;
};
// Of an I420 picture; the same size rules.
Preview preview_of(const Sample& picture, int width, int height);

} // namespace orvane_yorn::video
