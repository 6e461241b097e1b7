#pragma once
#include "protocol/resender.hpp"

#include <algorithm>
#include <ctime>

namespace orvane_yorn::link {

inline protocol::Clock::duration processor_time_of_this_thread()
{
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

// The processor time that one server may cause: a burst, and beyond it a quarter of the time that passes.
class Allowance {
public:
    explicit Allowance(protocol::Clock::duration burst)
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
    static constexpr int time_for_each_work = 4;

    const protocol::Clock::duration burst;
    protocol::Moment paid_off;
};

} // namespace orvane_yorn::link
