#pragma once
#include "base/descriptor.hpp"

#include <chrono>

namespace orvane_yorn {

// Ends another thread's wait.
class Bell {
public:
    using Moment = std::chrono::steady_clock::time_point;

    Bell();

    void ring() const;
    // Until it rings, the moment comes, or there is something to read on `also` (-1: nothing else). May end early.
    void wait(Moment until, int also) const;
    // Can be read once it has rung, for a loop that watches it. `wait` stills it.
    int descriptor() const { return handle; }

private:
    const Descriptor handle;
};

} // namespace orvane_yorn
