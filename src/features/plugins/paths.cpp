#include "features/plugins/paths.hpp"

#include "base/text.hpp"

#include <algorithm>

namespace orvane_yorn::features::plugins {

fs::path normalized(const fs::path& path)
{
    fs::path clean = ("/" / path).lexically_normal(); // so that nothing leads above the root
    if (!clean.has_filename())
        clean = clean.parent_path();
    return path.is_absolute() ? clean : clean.relative_path();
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
