#pragma once
#include "features/app.hpp"
#include "main/instance.hpp"

namespace orvane_yorn {

struct Launch {
    std::vector<std::string> arguments;
    // For tests only: other addresses of the web services, and windows that WebDriver may drive.
    std::map<std::string, std::string> services;
    std::string forum_keys;
    bool automation = false;
    bool mock_capture_devices = false;
    std::vector<const Feature*> more_features;
};

// The first steps of a start, before any thread exists: takes the data folder and opens the log. Null when the
// program already runs on that folder.
std::unique_ptr<Instance> begin(const fs::path& folder, const Launch& launch);

// Makes this thread the core. It ends with the process. `ready` is called before the features start.
[[noreturn]] void run_core(const fs::path& folder, const Launch& launch, desktop::Desktop& desktop, Instance& instance,
                           const std::function<void(App&)>& ready = {});

// The whole program, with the desktop on this thread. Answers the exit status.
int run_with_windows(const Launch& launch);

} // namespace orvane_yorn
