#include "features/plugins/paths.hpp"

#include "base/text.hpp"

#include <algorithm>

namespace orvane_yorn::features::plugins {

fs::path normalized(const fs::path& path)
{
    std::vector<fs::path> names;
    for (const fs::path& piece : path.relative_path()) {
        if (piece.empty() || piece == ".")
            continue;
        if (piece != "..")
            names.push_back(piece);
        else if (!names.empty())
            names.pop_back();
    }
    fs::path clean = path.has_root_directory() ? "/" : "";
    for (const fs::path& name : names)
        clean /= name;
    return clean;
}

bool is_below(const fs::path& path, const fs::path& folder)
{
    return std::ranges::mismatch(folder, path).in1 == folder.end();
}

std::optional<fs::path> inside(const fs::path& folder, std::string_view text)
{
    if (text.contains('\0'))
        return {};
    const fs::path root = normalized(folder);
    fs::path path = normalized(root / replace_all(text, "\\", "/"));
    return is_below(path, root) ? std::optional(std::move(path)) : std::nullopt;
}

bool is_protected(const fs::path& path, const fs::path& plugin_folder)
{
    return path.parent_path() == normalized(plugin_folder)
        && (path.filename() == "manifest.json" || path.filename() == "state.json");
}

} // namespace orvane_yorn::features::plugins
