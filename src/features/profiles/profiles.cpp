#include "features/profiles/profiles.hpp"

#include "features/profiles/bookmarks.hpp"
#include "features/profiles/identities.hpp"
#include "features/profiles/legacy.hpp"

namespace orvane_yorn::features::profiles {
namespace {

struct StartupAutoConnect {
    bool consumed = false;
};

// True once in a run, so that a reloaded page doesn't connect a second time.
Reply consume_startup_auto_connect(const Ctx& ctx)
{
    return ctx.window == "main" && !std::exchange(ctx.app->part<StartupAutoConnect>().consumed, true);
}

} // namespace

const Commands commands = {{"app:consume-startup-auto-connect", consume_startup_auto_connect}};

const Feature feature = {
    .name = "profiles",
    .commands = {&commands, &identities::commands, &legacy::commands, &bookmarks::commands},
    .start = identities::ensure_identity,
};

} // namespace orvane_yorn::features::profiles
