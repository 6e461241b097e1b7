#pragma once
#include "features/feature.hpp"
#include "features/plugins/manifest.hpp"

// Scripts of others that extend the program.
namespace orvane_yorn::features::plugins {

extern const Feature feature;

fs::path plugins_folder(App& app);
Task<Result<Installed>> find(App* app, std::string id);

} // namespace orvane_yorn::features::plugins
