#pragma once
#include "features/feature.hpp"
#include "store/files.hpp"

// Names of files needn't be UTF-8, but the page's texts are. It gets a readable name for a path that isn't, and names
// the file by that.
namespace orvane_yorn::features {

std::string readable_path(App& app, const std::string& path);
// The path that the page means: one that `readable_path` has named, something in such a folder, or just what it says.
std::string path_named(App& app, const std::string& name);

// The one that the page gives, or else the user's choice in that dialog; nothing when there is none.
Task<std::optional<fs::path>> chosen_path(Ctx ctx, std::string given, desktop::FileDialog dialog = {});

} // namespace orvane_yorn::features
