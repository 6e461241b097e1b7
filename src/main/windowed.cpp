/*
 * Runs the desktop on the calling thread and the core on a second one. The data folder is claimed
 * before the desktop starts, so a start that doesn't get it ends with status 0 and opens no
 * window. The token callback is set before the core's thread exists, because that thread calls it.
 */
#include "base/system.hpp"
#include "desktop/gtk/activation.hpp"
#include "desktop/gtk/painting.hpp"
#include "desktop/gtk/start.hpp"
#include "main/program.hpp"
#include "platform/build.hpp"
#include "platform/link_schemes.hpp"

namespace orvane_yorn {

int run_with_windows(const Launch& launch)
{
    desktop::choose_painting();
    const fs::path folder = store::data_folder();
    std::unique_ptr<Instance> instance = begin(folder, launch);
    if (!instance)
        return 0;
    Result<desktop::Desktop*> desktop =
        desktop::start({.folder = folder,
                        .player_origin = platform::service_address(launch.services, "videoPlayer"),
                        .automation = launch.automation,
                        .mock_capture_devices = launch.mock_capture_devices});
    if (!desktop) {
        fmt::print(stderr, "{}\n", desktop.error().words);
        return 1;
    }
    // serve calls this on the core's thread, so the token is posted to the loop of this one, where
    // the desktop runs.
    instance->on_activation_token = [home = Loop::here().address()](std::string token) {
        home.post([token = std::move(token)] { desktop::note_outside_click(token); });
    };
    auto ready = [](App& app) {
        if (environment("ORVANE_YORN_TRIAL").empty()) // else a trial would take the user's links
            app.tasks.spawn(platform::register_schemes(&app.pool));
    };
    // The core borrows these locals by reference, so this function must not return while it runs.
    std::thread([&] { run_core(folder, launch, **desktop, *instance, ready); }).detach();
    desktop::run();
}

} // namespace orvane_yorn
