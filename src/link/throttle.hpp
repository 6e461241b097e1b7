#pragma once
#include "protocol/resender.hpp"

#include <algorithm>

namespace orvane_yorn::link {

// The processor time that one server may cause: a burst, and beyond it two fifths of the time that passes.
// Decoding counts too, and a hundred people who talk at once take about a quarter.
class Throttle {
public:
    explicit Throttle(protocol::Clock::duration burst)
        : burst(burst)
    {
    }

    void spend(protocol::Clock::duration work, protocol::Moment now)
    {
        paid_off = std::max(paid_off, now) + time_for(work);
    }
    // Until then the server is not listened to.
    protocol::Moment rests_until() const { return paid_off - time_for(burst); }

private:
    static protocol::Clock::duration time_for(protocol::Clock::duration work) { return work * 5 / 2; }

    const protocol::Clock::duration burst;
    protocol::Moment paid_off;
};

} // namespace orvane_yorn::link
