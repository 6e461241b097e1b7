#pragma once
#include "desktop/desktop.hpp"

#include <filesystem>

namespace orvane_yorn::desktop {

struct StartOptions {
    std::filesystem::path folder; // the page's storage goes below it
    std::string player_origin; // the one outside site that may be shown in a frame
    bool automation = false;
    bool mock_capture_devices = false;
};

// On the main thread, once. The desktop lives as long as the process.
Result<Desktop*> start(const StartOptions& options);
[[noreturn]] void run();

} // namespace orvane_yorn::desktop
