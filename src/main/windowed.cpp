#include "desktop/gtk/start.hpp"
#include "main/program.hpp"

namespace orvane_yorn {

int run_with_windows(const Launch& launch)
{
    const fs::path folder = store::data_folder();
    std::unique_ptr<Instance> instance = begin(folder, launch);
    if (!instance)
        return 0;
    Result<desktop::Desktop*> desktop = desktop::start({.folder = folder, .automation = launch.automation});
    if (!desktop) {
        fmt::print(stderr, "{}\n", desktop.error().text);
        return 1;
    }
    std::thread([&] { run_core(folder, launch, **desktop, *instance); }).detach();
    desktop::run();
}

} // namespace orvane_yorn
