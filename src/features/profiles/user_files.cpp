#include "features/profiles/user_files.hpp"

#include "base/text.hpp"
#include "features/chosen_paths.hpp"

namespace orvane_yorn::features::profiles {

Task<std::optional<fs::path>> chosen_path(Ctx ctx, std::string given, std::optional<std::string> proposed_name)
{
    using enum desktop::FileDialog::Kind;
    if (!trim(given).empty())
        co_return path_named(*ctx.app, trimmed(given));
    std::vector<std::string> paths =
        co_await ctx.app->desktop.choose_files({.kind = proposed_name ? Save : Open,
                                                .parent = ctx.window,
                                                .default_path = replace_all(proposed_name.value_or(""), "/", "_")});
    if (paths.empty())
        co_return std::nullopt;
    co_return paths.front();
}

Task<Result<std::string>> read_user_file(App* app, fs::path path, std::size_t most)
{
    auto bytes = co_await on(app->pool, [path, most] { return store::read_file(path, most); });
    if (!bytes)
        co_return not_read(bytes.error());
    if (!*bytes)
        co_return not_read(verbatim(valid_utf8(std::generic_category().message(ENOENT))));
    co_return std::move(**bytes);
}

Task<Result<>> write_user_file(App* app, fs::path path, std::string bytes)
{
    return on(app->pool, [path, bytes] { return store::write_atomic(store::link_target(path), bytes); });
}

std::unexpected<Error> not_read(const Error& reason)
{
    return fail("error.fileNotRead", {{"error", reason}});
}

} // namespace orvane_yorn::features::profiles
