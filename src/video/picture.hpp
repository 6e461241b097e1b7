#pragma once
#include "video/pipeline.hpp"

#include <chrono>
#include <mutex>

namespace orvane_yorn::video {

// From BGRx to I420, as VP8 wants it. At most so large, never enlarged, and in its shape. Null when it can't be read.
Sample fitted(GstSample* picture, int width, int height);

struct Preview {
    int width = 0, height = 0;
    std::string rgba;
};
// Of an I420 picture; the same size rules.
Preview preview_of(const Sample& picture, int width, int height);

// Hides what is behind a person, whom the page finds in small pictures. For any thread.
class Curtain {
public:
    using Clock = std::chrono::steady_clock;

    // People move: where they were that long ago the room shows.
    explicit Curtain(Clock::duration longest_trust = std::chrono::seconds(1))
        : longest_trust(longest_trust)
    {
    }
    // With one byte for each point: how much of the person is there. With four: another background, in RGBA.
    void take(int width, int height, std::string_view pixels);
    // All of it, while nobody knows where the person is.
    Sample drawn_behind(const Sample& picture);

private:
    const Clock::duration longest_trust;
    std::mutex lock;
    Clock::time_point found;
    int width = 0, height = 0;
    std::string person;
    Sample backdrop;
};

} // namespace orvane_yorn::video
