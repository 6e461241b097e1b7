#pragma once
#include <optional>
#include <string>
#include <vector>

// Files that are compiled into the program: "/resources/…" (the folder of that name), "/catalogs/…" and, where there
// are windows, "/page/…".
namespace orvane_yorn {

std::optional<std::string> asset(const std::string& path);
// The names in a folder, sorted.
std::vector<std::string> asset_names(const std::string& folder);

} // namespace orvane_yorn
