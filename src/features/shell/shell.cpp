#include "features/shell/shell.hpp"

#include "features/app.hpp"

namespace orvane_yorn::features::shell {
namespace {

Task<> leave(App* app)
{
    co_await within(2500ms, app->call("main", "connection:disconnect-all"));
    co_await app->store.written();
    app->outbox.flush();
    app->desktop.exit();
}

void on_window(App& app, const desktop::WindowEvent& event)
{
    if (event.kind == desktop::WindowEvent::Kind::CloseRequested && event.label == "main")
        quit_now(app);
}

} // namespace

void quit_now(App& app)
{
    app.tasks.spawn(leave(&app));
}

const Feature feature = {
    .name = "shell",
    .on_window = on_window,
};

} // namespace orvane_yorn::features::shell
