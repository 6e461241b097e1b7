#pragma once
#include "protocol/resender.hpp"

#include <algorithm>

namespace orvane_yorn::link {

// The processor time that one server may cause: a burst, and beyond it a third of the time that passes.
// Decoding counts too, and a hundred people who talk at once take about a quarter.
class Throttle {
public:
    explicit Throttle(protocol::Clock::duration burst)
        : burst(burst)
    {
    }

    void spend(protocol::Clock::duration work, protocol::Moment now)
    {
        paid_off = std::max(paid_off, now) + work * time_for_each_work;
    }
    // Until then the server is not listened to.
    protocol::Moment rests_until() const { return paid_off - burst * time_for_each_work; }

private:
    static constexpr int time_for_each_work = 3;

    const protocol::Clock::duration burst;
    protocol::Moment paid_off;
};

} // namespace orvane_yorn::link
