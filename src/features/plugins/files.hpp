#pragma once
#include "features/plugins/bridge.hpp"

namespace orvane_yorn::features::plugins {

// The failure for that `errno`, as Node words it.
std::unexpected<Refusal> file_problem(int number, const fs::path& path);
// The same with the system's own words.
std::unexpected<Refusal> disk_problem(const Error& error, const fs::path& path);

// A plugin's text as a normalised path; a relative one begins in its folder.
std::expected<fs::path, Refusal> absolute(const Host& host, std::string text);
bool may_read(const Host& host, const fs::path& path);
std::unexpected<Refusal> no_access(const fs::path& path);

} // namespace orvane_yorn::features::plugins
