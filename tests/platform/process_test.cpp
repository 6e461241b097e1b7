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
    EXPECT_FALSE(loop.wait(run_program({"sleep", "1000"}, Streams::Captured, 10ms)));
}

// Before the first program is started.
const bool user_has_chosen = g_setenv("GDK_GL", "disable", true);

TEST(Process, HandsDownTheUsersEnvironmentButNotItsOwn)
{
    set_own_variable("GDK_GL", "always");
    set_own_variable("PIPEWIRE_ALSA", "{}");
    EXPECT_TRUE(user_has_chosen && g_getenv("PIPEWIRE_ALSA"));
    TestLoop loop;
    EXPECT_EQ(loop.wait(run_program({"printenv", "GDK_GL", "PIPEWIRE_ALSA"}, Streams::Captured, 60s))->output,
              "disable\n");
}

} // namespace
} // namespace orvane_yorn::tests
