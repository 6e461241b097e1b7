#pragma once
#include "features/feature.hpp"
#include "features/plugins/manifest.hpp"

// Scripts of others that extend the program.
namespace orvane_yorn::features::plugins {

extern const Feature feature;

fs::path plugins_folder(App& app);
// What the pages in its windows keep for themselves.
fs::path browsing_data(App& app, const std::string& id);
// By name, and those that still run although their manifest can't be used any more.
Task<std::vector<Installed>> installed(App* app);
// One of them.
Task<Result<Installed>> find(App* app, std::string id);
// Starts it unless it is switched off. Goes on without the answer of one that takes long. `when` is for the log.
Task<> start_enabled(App* app, std::string id, std::string when);

} // namespace orvane_yorn::features::plugins
