/*
 * Keeps a test's loop turning until a condition holds or the time is up.
 */
#include "support/loop.hpp"

#include <thread>

namespace orvane_yorn::tests {

void TestLoop::until(const std::function<bool()>& condition, std::chrono::seconds limit)
{
    // Real time, so advancing the loop's clock does not use up the limit.
    const auto deadline = std::chrono::steady_clock::now() + limit;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline)
            throw std::runtime_error("waited in vain");
        // Sleeps just when nothing was ready, to let other threads get on.
        if (!poll())
            std::this_thread::sleep_for(200us);
    }
}

} // namespace orvane_yorn::tests
