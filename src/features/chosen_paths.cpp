/*
 * Gives the page a UTF-8 name for a path with other bytes and leads that name back to the path,
 * through a table in the app that `readable_path` fills and `path_named` reads.
 */
#include "features/chosen_paths.hpp"

#include "base/text.hpp"
#include "features/app.hpp"

namespace orvane_yorn::features {
namespace {

struct ChosenPaths {
    std::map<std::string, fs::path> by_name;
};

} // namespace

std::string readable_path(App& app, const std::string& path)
{
    std::string name = valid_utf8(path);
    if (name == path)
        return name;
    auto& by_name = app.part<ChosenPaths>().by_name;
    // Ends at a name that is free or already stands for this very path, so a path keeps its name.
    while (by_name.try_emplace(name, path).first->second != path)
        name += "\uFFFD"; // "für" and "fór" of another encoding look the same
    return name;
}

std::string path_named(App& app, const std::string& name)
{
    const auto& by_name = app.part<ChosenPaths>().by_name;
    if (const auto found = by_name.find(name); found != by_name.end())
        return found->second;
    const fs::path path = name;
    // Only the direct parent is looked up; the last part is taken as the page gives it.
    if (const auto folder = by_name.find(path.parent_path()); folder != by_name.end())
        return folder->second / path.filename();
    return name;
}

Task<std::optional<fs::path>> chosen_path(Ctx ctx, std::string given, desktop::FileDialog dialog)
{
    if (!trim(given).empty())
        co_return path_named(*ctx.app, trimmed(given));
    dialog.parent = ctx.window;
    const std::vector<std::string> paths = co_await ctx.app->desktop.choose_files(std::move(dialog));
    if (paths.empty())
        co_return std::nullopt;
    co_return paths.front();
}

} // namespace orvane_yorn::features
