#pragma once
#include "features/feature.hpp"
#include "features/plugins/manifest.hpp"

// Scripts of others that extend the program.
namespace orvane_yorn::features::plugins {

extern const Feature feature;

fs::path plugins_folder(App& app);
// By name, and those that still run although their manifest can't be used any more.
Task<std::vector<Installed>> installed(App* app);
// One of them.
Task<Result<Installed>> find(App* app, std::string id);

} // namespace orvane_yorn::features::plugins
