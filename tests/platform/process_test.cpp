/*
 * Runs small programs and checks their output, their status, the time limit and the environment
 * that they inherit.
 */
#include "platform/process.hpp"

#include "support/loop.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace platform;

TEST(Process, GivesItsOutputAndEndsInTime)
{
    TestLoop loop;
    EXPECT_EQ(loop.wait(run_program({"echo", "a b"}, Streams::Captured, 60s))->output, "a b\n");
    EXPECT_EQ(loop.wait(run_program({"false"}))->status, 1);
    // The limit of 10ms ends the program long before its 1000 seconds, and the result is then an
    // error.
    EXPECT_FALSE(loop.wait(run_program({"sleep", "1000"}, Streams::Captured, 10ms)));
}

TEST(Process, HandsDownItsEnvironmentButNotItsOwnVariables)
{
    g_setenv("YORN_OTHER", "b", true);
    g_setenv("PIPEWIRE_ALSA", "{}", true);
    TestLoop loop;
    // printenv writes one line for each variable that it finds. The single "b" shows that
    // PIPEWIRE_ALSA was held back.
    EXPECT_EQ(loop.wait(run_program({"printenv", "YORN_OTHER", "PIPEWIRE_ALSA"}, Streams::Captured, 60s))->output,
              "b\n");
}

} // namespace
} // namespace orvane_yorn::tests
