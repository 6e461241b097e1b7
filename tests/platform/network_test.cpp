/*
 * Checks that waiting for a network change gives up after its time when nothing happens, and ends
 * early when an address is added.
 */
#include "platform/network.hpp"
#include "support/loop.hpp"

#include <gtest/gtest.h>
#include <sched.h>

namespace orvane_yorn::tests {
namespace {

TEST(Network, ANewAddressIsToldAtOnce)
{
    bool has_own_network = true;
    // unshare moves only the calling thread into a new network, so the rest of the test program
    // keeps its own.
    std::jthread([&] {
        has_own_network = unshare(CLONE_NEWNET) == 0;
        if (!has_own_network)
            return;
        TestLoop loop;
        ASSERT_EQ(std::system("ip link set lo up"), 0);
        EXPECT_FALSE(loop.wait(platform::network_change(10ms)));
        const Loop::Timer soon =
            loop->after(10ms, [] { std::ignore = std::system("ip address add 10.1.0.1/24 dev lo"); });
        EXPECT_TRUE(loop.wait(platform::network_change(10min)));
    }).join();
    if (!has_own_network)
        GTEST_SKIP() << "only root may change a network";
}

} // namespace
} // namespace orvane_yorn::tests
