#pragma once
#include "store/files.hpp"

// Where a plugin's texts may lead. All of this is lexical: nobody can make links in a plugin's folder.
namespace orvane_yorn::features::plugins {

// Without ".", ".." and repeated separators; nothing leads above the root.
fs::path normalized(const fs::path& path);

// Whether a normalised path is that folder or lies in it.
bool is_below(const fs::path& path, const fs::path& folder);

// The text as a path in the folder. Nothing when it leads out of it, or holds a NUL: the system would stop reading
// there.
std::optional<fs::path> inside(const fs::path& folder, std::string_view text);

// A plugin's manifest and its enabled flag belong to the program.
bool is_protected(const fs::path& path, const fs::path& plugin_folder);

} // namespace orvane_yorn::features::plugins
