#pragma once
#include <chrono>

namespace orvane_yorn {

// Ends another thread's wait.
class Bell {
public:
    using Moment = std::chrono::steady_clock::time_point;

    Bell();
    Bell(const Bell&) = delete;
    ~Bell();

    void ring() const;
    // Until it rings, the moment comes, or there is something to read on `also` (-1: nothing else). May end early.
    void wait(Moment until, int also) const;

private:
    const int descriptor;
};

} // namespace orvane_yorn
