#include "features/shell/commands.hpp"

#include "features/app.hpp"
#include "features/audio/audio.hpp"
#include "features/shell/shell.hpp"
#include "features/windows/windows.hpp"
#include "platform/updates.hpp"

namespace orvane_yorn::features::shell {
namespace {

constexpr char question[] = "app:on-quit-confirm";

struct Quit {
    bool prompt_open = false;
    bool quitting = false;
    bool page_is_dead = false;
    fs::path successor; // to be started when the user lets this program end
    std::function<void()> when_quitting = [] {};
};

Task<bool> all_written(App* app, Later<bool> rescued)
{
    co_await rescued;
    co_await app->store.written();
    co_return true;
}

Task<> leave(App* app)
{
    const Loop::Time latest = Loop::here().now() + longest_goodbye - 100ms;
    Later<bool> rescued = app->tasks.start(audio::rescue_recordings(app));
    co_await within(2500ms, app->call("main", "connection:disconnect-all"));
    co_await sleep(300ms); // for the last packets
    co_await within(latest - Loop::here().now(), all_written(app, std::move(rescued))); // a disk may hang
    app->outbox.flush();
    app->desktop.exit();
}

void quit_as_asked(App& app)
{
    const Quit& state = app.part<Quit>();
    if (!state.quitting && !state.successor.empty())
        platform::restart_after_exit(state.successor);
    quit_now(app);
}

// A question that nobody hears would never be answered, and the program could not be ended any more. A page that is
// only busy gets a second chance.
Task<> ask_the_user(App* app)
{
    Quit& state = app->part<Quit>();
    const bool has_asked = state.prompt_open;
    const std::optional<bool> heard = co_await within(3s, app->desktop.listens("main", question));
    if (!heard.value_or(!has_asked) || state.page_is_dead)
        co_return quit_as_asked(*app);
    if (std::exchange(state.prompt_open, true))
        co_return;
    windows::raise(*app, "main");
    app->emit(question, state.successor.empty() ? json() : json{{"restart", true}});
}

} // namespace

void quit_now(App& app)
{
    Quit& state = app.part<Quit>();
    if (std::exchange(state.quitting, true))
        return;
    state.when_quitting();
    windows::hide_all(app); // leaving the servers may take seconds
    app.tasks.spawn(leave(&app));
}

bool is_quitting(App& app)
{
    return app.part<Quit>().quitting;
}

void when_quitting(App& app, std::function<void()> work)
{
    app.part<Quit>().when_quitting = std::move(work);
}

void request_quit(App& app)
{
    const Quit& state = app.part<Quit>();
    if (state.quitting)
        return;
    if (state.prompt_open || std::ranges::any_of(app.directory.tabs, &Tab::busy) || audio::has_recording(app))
        app.tasks.spawn(ask_the_user(&app));
    else
        quit_as_asked(app);
}

void request_restart(App& app, const fs::path& program)
{
    app.part<Quit>().successor = program;
    request_quit(app);
}

void answer_quit(App& app, bool quit)
{
    Quit& state = app.part<Quit>();
    state.prompt_open = false;
    if (quit)
        quit_as_asked(app);
    else
        state.successor.clear();
}

void on_main_window_event(App& app, const desktop::WindowEvent& event)
{
    using enum desktop::WindowEvent::Kind;
    Quit& state = app.part<Quit>();
    if (event.kind == CloseRequested) {
        request_quit(app);
    } else if (event.kind == Destroyed) { // where the question would stand
        quit_now(app);
    } else if (event.kind == LoadStarted || event.kind == LoadFinished || event.kind == PageCrashed) {
        if (std::exchange(state.prompt_open, false)) // it has gone with its document
            state.successor.clear();
        state.page_is_dead = event.kind == PageCrashed;
    }
}

} // namespace orvane_yorn::features::shell
