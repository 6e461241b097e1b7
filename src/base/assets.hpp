#pragma once
#include <optional>
#include <string>

// Files that are compiled into the program: "/resources/…" (the folder of that name), "/catalogs/…" and, where there
// are windows, "/page/…".
namespace orvane_yorn {

std::optional<std::string> asset(const std::string& path);

} // namespace orvane_yorn
