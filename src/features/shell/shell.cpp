/*
 * Joins the parts of the shell into one feature: a table of commands and the hooks for start,
 * window events, further launches and the tray. At the start it listens for store trouble, sets up
 * the tray and shows the main window unless it should stay hidden. Window events are passed on to
 * the storage watch and, for the main window, to the logic for quitting. Commands that read logs
 * do so on the app's pool.
 */
#include "features/shell/shell.hpp"

#include "connect_url/connect_url.hpp"
#include "features/app.hpp"
#include "features/shell/commands.hpp"
#include "features/shell/logger.hpp"
#include "features/shell/logs.hpp"
#include "features/windows/windows.hpp"
#include "platform/about.hpp"
#include "platform/build.hpp"

namespace orvane_yorn::features::shell {
namespace {

bool wants_hidden_start(const App& app)
{
    const std::vector<std::string>& arguments = app.setup.arguments;
    // All three must hold. A connect address among the arguments means that the user is waiting
    // for something, so the window is shown even at an automatic start.
    return std::ranges::count(arguments, "--autostart") > 0
        && std::ranges::none_of(arguments, connect_url::is_connect_url) && starts_hidden(app);
}

// Without a tray a hidden window would be out of reach.
Task<> show_unless_hidden(App* app, Later<bool> has_tray)
{
    bool hidden = wants_hidden_start(*app);
    // The tray is awaited only if the window should stay hidden; otherwise it appears at once. If
    // the tray isn't there at first, its panel gets `slowest_panel` to come up, and then
    // is_in_tray has the last word.
    if (hidden && !co_await has_tray) {
        co_await sleep(slowest_panel);
        hidden = is_in_tray(*app);
    }
    if (!hidden)
        app->set_visible("main", true);
}

void start(App& app)
{
    report_store_trouble(app);
    app.tasks.spawn(show_unless_hidden(&app, start_tray(app)));
    start_news(app);
}

void on_window(App& app, const desktop::WindowEvent& event)
{
    // Any window's page may write to storage, so this sees all events, while quitting is tied to
    // the main window.
    watch_page_storage(app, event);
    if (event.label == "main")
        on_main_window_event(app, event);
}

void on_launch(App& app, const std::vector<std::string>&, bool again)
{
    // At the first launch show_unless_hidden decides about the window; raising it here would undo
    // a hidden start.
    if (again)
        windows::raise(app, "main");
}

void confirm_quit(const Ctx& ctx, const json& payload)
{
    // The answer comes first: with "quit" false it withdraws the question and a planned restart,
    // and only then may the window go to the tray.
    answer_quit(*ctx.app, boolean(payload, "quit"));
    if (boolean(payload, "tray"))
        hide_main_window(*ctx.app);
}

Task<Reply> list_logs(Ctx ctx)
{
    return on(ctx.app->pool, [folder = logs_dir(ctx.app->store.folder())] {
        return Reply(list_value(folder, current_log_name(folder)));
    });
}

Task<Reply> read_log(Ctx ctx, json payload)
{
    return on(ctx.app->pool, [folder = logs_dir(ctx.app->store.folder()), payload]() -> Reply {
        const Reply tail = read_value(folder, payload);
        // The value is turned into text here, still on the pool, so a long log doesn't hold up the
        // loop. An error passes through unchanged.
        return tail ? already_written(to_text(*tail)) : tail;
    });
}

} // namespace

const Commands commands = {
    {"app:quit", [](const Ctx& ctx) { request_quit(*ctx.app); }},
    {"app:confirm-quit", confirm_quit},
    {"app:get-version", [] { return platform::app_version().text(); }},
    {"app:get-changelog",
     [](const Ctx&, const json& payload) { return platform::changelog_text(text(payload, bare)); }},
    {"app:get-about-info",
     [](const Ctx& ctx) {
         return platform::about_info(ctx.app->store.ensure_settings(), ctx.app->desktop.web_view_version());
     }},
    {"app:install-from-portable", [] { return fail("error.installerMissing"); }},
    {"app:list-client-logs", list_logs},
    {"app:read-client-log", read_log},
    {"app:open-logs-folder", [](const Ctx& ctx) { open_logs_folder(*ctx.app); }},
};

const Feature feature = {
    .name = "shell",
    .commands = {&commands, &context_menu_commands, &tray_commands, &preference_commands, &news_commands,
                 &report_commands},
    .start = start,
    .on_window = on_window,
    .on_launch = on_launch,
    .on_tray = on_tray,
};

} // namespace orvane_yorn::features::shell
