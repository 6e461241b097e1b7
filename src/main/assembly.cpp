/*
 * Builds the Setup that App runs on, with its features, ipc route, dialler and voice engine.
 * run_core takes this Setup, adds the launch's arguments, services and extra features, then moves
 * it into App. The functions stored here get their App as an argument later, since none exists yet
 * while the Setup is built.
 */
#include "main/assembly.hpp"

#include "features/activity/activity.hpp"
#include "features/admin/admin.hpp"
#include "features/audio/audio.hpp"
#include "features/bots/bots.hpp"
#include "features/connections/connections.hpp"
#include "features/content/content.hpp"
#include "features/core/core.hpp"
#include "features/files/files.hpp"
#include "features/forum/forum.hpp"
#include "features/info/info.hpp"
#include "features/media/media.hpp"
#include "features/permissions/permissions.hpp"
#include "features/plugins/plugins.hpp"
#include "features/profiles/profiles.hpp"
#include "features/services/services.hpp"
#include "features/shell/shell.hpp"
#include "features/windows/windows.hpp"
#include "ipc/ipc.hpp"
#include "link/dial.hpp"

namespace orvane_yorn {
namespace {

link::Dial dial(App& app)
{
    // The lookup keeps a reference to the App, so the App must outlive the Dial.
    return link::over_udp({.nickname = [&app](std::string name) { return app.nicknames.find(std::move(name)); }});
}

} // namespace

Setup assemble(fs::path folder, desktop::Desktop& desktop)
{
    using namespace features;
    // The Setup holds only a pointer to the desktop, which must therefore outlive it.
    return {
        .folder = std::move(folder),
        .desktop = &desktop,
        // They start, and get a server's rows, in this order.
        .features = {&core::feature, &profiles::feature, &audio::feature, &connections::feature, &info::feature,
                     &permissions::feature, &files::feature, &bots::feature, &activity::feature, &admin::feature,
                     &windows::feature, &shell::feature, &services::feature, &plugins::feature, &media::feature,
                     &content::feature, &forum::feature},
        .route = ipc::route,
        .dial = dial,

        .voice = [](App& app) { return audio::start_engine(app, {voice::sound_server(), voice::alsa_sound_system()}); },
    };
}

} // namespace orvane_yorn
