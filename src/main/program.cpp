#include "main/program.hpp"

#include "base/system.hpp"
#include "features/shell/shell.hpp"
#include "main/assembly.hpp"

#include <csignal>
#include <glib-unix.h>
#include <malloc.h>
#include <sys/resource.h>

namespace orvane_yorn {
namespace {

// However the core, the windows or the disk may hang.
void end_in_time()
{
    std::thread([] {
        std::this_thread::sleep_for(features::shell::longest_goodbye);
        std::_Exit(0);
    }).detach();
}

// Desktops allow 1,024, and every window, server, transfer and connection of a plugin takes some. Not all that there
// may be: other programs, when started, close each one that they might have inherited.
void allow_more_files()
{
    constexpr rlim_t plenty = 8192;
    rlimit files{};
    if (getrlimit(RLIMIT_NOFILE, &files) != 0 || files.rlim_cur >= plenty)
        return;
    files.rlim_cur = std::min(files.rlim_max, plenty);
    setrlimit(RLIMIT_NOFILE, &files);
}

// Logout and shutdown end programs so. On this thread's loop.
void quit_on_signals(App& app)
{
    for (const int number : {SIGTERM, SIGINT, SIGHUP}) {
        GSource* source = g_unix_signal_source_new(number);
        auto quit = +[](gpointer program) -> gboolean {
            features::shell::quit_now(*static_cast<App*>(program));
            return G_SOURCE_CONTINUE;
        };
        g_source_set_callback(source, quit, &app, nullptr);
        g_source_attach(source, g_main_context_get_thread_default());
        g_source_unref(source);
    }
}

// What large servers, trees and pictures have needed would stay with the allocator.
Task<> return_freed_memory(App* app)
{
    for (;;) {
        co_await sleep(5min);
        app->pool.post([] { malloc_trim(0); });
    }
}

} // namespace

std::unique_ptr<Instance> begin(const fs::path& folder, const Launch& launch)
{
    // Such failures are seen where the call is made.
    std::signal(SIGPIPE, SIG_IGN);
    std::signal(SIGXFSZ, SIG_IGN);
    allow_more_files();
    keep_freed_memory();
    mallopt(M_ARENA_MAX, 4); // else each connection's thread would keep freed memory of its own
    // The names of the streams in the desktop's mixer. Read when sound is first opened.
    g_setenv("PULSE_PROP_OVERRIDE", "application.name='Orvane Yorn' application.icon_name=orvane-yorn", false);
    g_setenv("PIPEWIRE_ALSA",
             "{ application.name=\"Orvane Yorn\" application.icon-name=orvane-yorn media.name=\"Voice chat\" }", false);
    store::prepare_folder(folder);
    std::unique_ptr<Instance> instance = Instance::claim(folder, launch.arguments);
    if (instance)
        features::shell::init_logging(folder);
    return instance;
}

void run_core(const fs::path& folder, const Launch& launch, desktop::Desktop& desktop, Instance& instance,
              const std::function<void(App&)>& ready)
{
    name_this_thread("yorn-core");
    ThreadLoop loop(20ms);
    Setup setup = assemble(folder, desktop);
    setup.arguments = launch.arguments;
    setup.services = launch.services;
    setup.forum_keys = launch.forum_keys;
    setup.features.insert(setup.features.end(), launch.more_features.begin(), launch.more_features.end());
    App app(std::move(setup));
    if (ready)
        ready(app);
    app.start();
    quit_on_signals(app);
    app.tasks.spawn(return_freed_memory(&app));
    app.tasks.spawn(instance.serve([&app](std::vector<std::string> arguments) { app.launched_again(arguments); }));
    features::shell::when_quitting(app, [&instance] {
        end_in_time();
        instance.send_away();
    });
    for (;;)
        loop.iterate();
}

} // namespace orvane_yorn
