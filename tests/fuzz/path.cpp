#include "features/plugins/paths.hpp"

#include "target.hpp"

namespace orvane_yorn {

void fuzz::try_input(std::string_view bytes)
{
    using namespace features::plugins;
    const fs::path folder = "/data/plugins/own";
    const std::optional<fs::path> path = inside(folder, bytes);
    if (!path)
        return;
    // As the system reads it: up to a NUL, and one step back for each "..".
    const std::string text = path->string();
    require(text.size() == std::string_view(text.c_str()).size());
    require(text == folder.string() || text.starts_with(folder.string() + "/"));
    for (const fs::path& name : *path)
        require(name != ".." && name != ".");
    require(normalized(*path) == *path);
}

} // namespace orvane_yorn
