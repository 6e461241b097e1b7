/*
 * Looks for updates, installs them and tells the page about each step through events. A refresh
 * only compares the offered version with the running one. A download fetches the offer again,
 * installs it and notes the result in the app's Run, then asks for a restart. Once a program is
 * noted there, further download calls skip the work and only repeat the restart request.
 */
#include "features/services/updater.hpp"

#include "features/app.hpp"
#include "features/audio/audio.hpp"
#include "features/coalesced.hpp"
#include "features/shell/shell.hpp"
#include "platform/updates.hpp"

namespace orvane_yorn::features::services {
namespace {

using platform::Version;

// Shared by all calls through the app's parts. The answer is kept so that a repeated call gives
// the same one as the first.
struct Run {
    platform::Package package;
    fs::path installed; // the program to start in place of this one; "" until there is one
    json success;
};

fs::path packages(const App& app)
{
    return app.store.folder() / "update";
}

std::string channel_of(App& app)
{
    return platform::update_channel(app.store.ensure_settings());
}

json findings(const App& app, const Result<std::optional<Version>>& offer)
{
    // All keys are set from the start, so the page finds null where nothing is known. An error
    // gives "unavailable", no offer leaves "upToDate", and only a higher version gives
    // "available".
    json found = {{"phase", "upToDate"},
                  {"latestVersion", nullptr},
                  {"latestTimestamp", nullptr},
                  {"message", nullptr},
                  {"canUpdate", true}};
    if (!offer) {
        // A missing service is named as such; all other errors are shown as an unreachable update
        // server.
        const bool is_missing = offer.error().key == std::string_view("error.serviceMissing");
        found.update({{"phase", "unavailable"},
                      {"message", is_missing ? app.texts.t(offer.error()) : app.t("error.updateUnreachable")}});
    }
    if (!offer || !*offer)
        return found;
    const Version& latest = **offer;
    found["latestVersion"] = latest.text();
    if (latest.timestamp)
        found["latestTimestamp"] = *latest.timestamp;
    // Only the numbers count: an offer with the same numbers and another timestamp is still
    // "upToDate".
    if (latest.numbers > platform::app_version().numbers)
        found["phase"] = "available";
    return found;
}

void report_progress(App& app, const char* stage, double progress)
{
    app.emit("updater:on-progress", {{"message", stage}, {"progress", progress}});
}

void report_line(App& app, const std::string& line)
{
    log::info("[updater] {}", line);
    app.emit("updater:on-log", {{"type", "info"}, {"message", line}});
}

Task<Reply> update(App* app)
{
    // Checked before anything is fetched, because a successful update ends by asking for a
    // restart.
    if (audio::has_recording(*app))
        co_return fail("error.recordingRuns");
    report_progress(*app, "Download", 0.05);
    const std::string channel = channel_of(*app);
    const auto offer = CO_TRY(co_await platform::fetch_offer(app->setup.services, channel));
    // Only lower numbers are refused. An offer equal to the running version goes through and is
    // installed again.
    if (!offer || offer->numbers < platform::app_version().numbers)
        co_return fail("error.noUpdate");

    // One event for each hundredth: a package comes in thousands of pieces.
    auto progress = [app, last = -1](std::uint64_t received, std::uint64_t announced) mutable {
        // An announced size of 0 would divide by zero, so it counts as no progress.
        const double done = announced ? std::min(1.0, double(received) / double(announced)) : 0;
        // The exchange stores the new hundredth and returns the old: 0.123 and 0.127 are both 12,
        // so the second sends nothing. Starting at -1 lets the first piece report even at 0.
        if (std::exchange(last, int(done * 100)) != int(done * 100))
            report_progress(*app, "Download", 0.05 + 0.85 * done);
    };
    // The members are given by position, so they must follow the order in platform::Installation.
    // The package lives in Run and so outlasts this coroutine.
    const platform::Installation job{platform::download_request_url(app->setup.services, *offer, channel),
                                     offer->text(),
                                     progress,
                                     [app](const std::string& line) { report_line(*app, line); },
                                     packages(*app),
                                     &app->part<Run>().package,
                                     &app->pool};
    report_line(*app, job.request_url);
    const Result<fs::path> program = co_await platform::install_update(job);
    // Run::installed stays empty on failure, so the next call starts the update over.
    if (!program) {
        report_line(*app, "Update failed: " + app->texts.t(program.error()));
        co_return fail(program.error());
    }
    report_progress(*app, "Install", 0.95);
    app->emit("updater:on-finish", ok());
    Run& run = app->part<Run>();
    // Filled in before the restart is requested, because a later call depends on both members if
    // the program keeps running.
    run.installed = *program;
    run.success = {{"ok", true}, {"version", job.version}};
    shell::request_restart(*app, run.installed);
    co_return run.success;
}

Reply get_channel(const Ctx& ctx)
{
    // A channel other than "release" is shown as "beta".
    return json{{"channel", channel_of(*ctx.app) == "release" ? "release" : "beta"}, {"releaseChannelEnabled", true}};
}

Task<Reply> set_channel(Ctx ctx, json payload)
{
    if (payload != "beta" && payload != "release")
        co_return invalid_value("channel");
    // The reference to the payload holds because this coroutine waits for the update to end. If
    // storing fails, the shell isn't asked to look again.
    CO_TRY(co_await ctx.app->store.update(store::settings_document,
                                          [&](json& settings) { settings["updateChannel"] = payload; }));
    shell::ask_for_updates_anew(*ctx.app);
    co_return nullptr;
}

Task<Reply> refresh_status(Ctx ctx)
{
    const Version running = platform::app_version();
    const std::string channel = channel_of(*ctx.app);
    json status = {{"phase", "checking"},
                   {"currentVersion", running.text()},
                   {"currentTimestamp", running.timestamp.value_or(0)},
                   {"channel", channel},
                   {"releaseChannelEnabled", true}};
    // The page gets two events: this one before the request, and one with the outcome. The
    // findings overwrite the phase, while the running version and the channel stay.
    ctx.emit("updater:on-status", status);
    status.update(findings(*ctx.app, co_await platform::fetch_offer(ctx.app->setup.services, channel)));
    ctx.emit("updater:on-status", status);
    co_return status;
}

// Ends the program when it succeeds, unless the user then wants to finish something first. In that case the next call
// asks again.
Task<Reply> download_update(Ctx ctx)
{
    const Run& run = ctx.app->part<Run>();
    // Two runs at once would write over each other's files.
    if (run.installed.empty())
        co_return co_await coalesced(ctx.app, "update", update(ctx.app));
    shell::request_restart(*ctx.app, run.installed);
    co_return run.success;
}

} // namespace

void clear_unfinished_updates(App& app)
{
    // The path is worked out before posting, so the task doesn't touch the app.
    app.pool.post([folder = packages(app)] { platform::clear_unfinished_updates(folder); });
}

// Download and install are the same command: whichever comes first does the work.
const Commands update_commands = {
    {"updater:get-channel", get_channel},  {"updater:set-channel", set_channel}, {"updater:refresh", refresh_status},
    {"updater:download", download_update}, {"updater:install", download_update},
};

} // namespace orvane_yorn::features::services
