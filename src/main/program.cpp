#include "main/program.hpp"

#include "base/system.hpp"
#include "features/shell/shell.hpp"
#include "main/assembly.hpp"

#include <csignal>

namespace orvane_yorn {

std::unique_ptr<Instance> begin(const fs::path& folder, const Launch& launch)
{
    // Such failures are seen where the call is made.
    std::signal(SIGPIPE, SIG_IGN);
    std::signal(SIGXFSZ, SIG_IGN);
    keep_freed_memory();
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
    app.tasks.spawn(instance.serve([&app](std::vector<std::string> arguments) { app.launched_again(arguments); }));
    for (;;)
        loop.iterate();
}

} // namespace orvane_yorn
