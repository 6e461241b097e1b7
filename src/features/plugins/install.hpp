#pragma once
#include "features/feature.hpp"
#include "store/files.hpp"

namespace orvane_yorn::features::plugins {

// From a folder or a ZIP archive. What the plugin has stored, and whether it is enabled, outlasts a new version.
Task<Result<>> install(App* app, std::string path);
// `catalog_id` names the download in the progress events.
Task<Result<>> install_from(App* app, std::string catalog_id, std::string address);
Task<Result<>> uninstall(App* app, std::string id);
// Before the plugins start: the program may have ended in the middle of an installation. Blocks.
void finish_installs(const fs::path& plugins);

} // namespace orvane_yorn::features::plugins
