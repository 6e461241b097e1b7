#include "features/profiles/profiles.hpp"

#include "features/profiles/bookmarks.hpp"
#include "features/profiles/identities.hpp"
#include "features/profiles/identity_commands.hpp"
#include "features/profiles/legacy.hpp"

namespace orvane_yorn::features::profiles {
namespace {

struct StartupAutoConnect {
    bool consumed = false;
};

// True once in a run, so that a reloaded page doesn't connect a second time.
Reply consume_startup_auto_connect(const Ctx& ctx, const json&)
{
    return ctx.window == "main" && !std::exchange(ctx.app->part<StartupAutoConnect>().consumed, true);
}

} // namespace

const Feature feature = {
    .name = "profiles",
    .commands =
        {
            {"identity:list", identities::list},
            {"identity:get-active", identities::get_active},
            {"identity:set-active", identities::set_active},
            {"identity:create", identities::create},
            {"identity:import", identities::import_text},
            {"identity:delete", identities::remove},
            {"identity:rename", identities::rename},
            {"identity:import-file", identities::import_file},
            {"identity:export-file", identities::export_file},
            {"identity:import-legacy", legacy::import_identities},
            {"bookmarks:list", bookmarks::list},
            {"bookmarks:save", bookmarks::save_one},
            {"bookmarks:delete", bookmarks::remove},
            {"bookmarks:export-file", bookmarks::export_file},
            {"bookmarks:import-file", bookmarks::import_file},
            {"bookmarks:import-legacy", legacy::import_bookmarks},
            {"contacts:read-legacy", legacy::read_contacts},
            {"app:consume-startup-auto-connect", consume_startup_auto_connect},
        },
    .start = identities::ensure_identity,
};

} // namespace orvane_yorn::features::profiles
