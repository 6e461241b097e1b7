/*
 * Reads and writes files in the pool, and wraps the reason for a failed read in one common error.
 */
#include "features/profiles/user_files.hpp"

#include "base/text.hpp"

namespace orvane_yorn::features::profiles {

Task<Result<std::string>> read_user_file(App* app, fs::path path, std::size_t most)
{
    auto bytes = co_await on(app->pool, [path, most] { return store::read_file(path, most); });
    if (!bytes)
        co_return not_read(bytes.error());
    // A successful read without content to hand over is reported as a missing file.
    if (!*bytes)
        co_return not_read(verbatim(valid_utf8(std::generic_category().message(ENOENT))));
    co_return std::move(**bytes);
}

Task<Result<>> write_user_file(App* app, fs::path path, std::string bytes)
{
    // This is no coroutine, so its parameters are gone once it has returned the task; the lambda
    // needs its own copies.
    return on(app->pool, [path, bytes] { return store::write_atomic(store::link_target(path), bytes); });
}

std::unexpected<Error> not_read(const Error& reason)
{
    return fail("error.fileNotRead", {{"error", reason}});
}

} // namespace orvane_yorn::features::profiles
