/*
 * Gets the bytes of a file that a call hands over, either inside its payload or by a path on this
 * computer. Paths are looked up first, and the reading then runs on the pool with copies of all it
 * needs.
 */
#include "features/files/local_file.hpp"

#include "features/app.hpp"
#include "features/chosen_paths.hpp"
#include "store/part_file.hpp"

namespace orvane_yorn::features::files {
namespace {

Result<std::string> read_whole(const std::string& path, std::size_t most, Error too_large)
{
    const store::SourceFile regular = TRY(store::SourceFile::open(path));
    if (regular.size() > most)
        return fail(too_large);
    // The limit is given again, as the file may have grown since its size was taken.
    return TRY(store::read_file(path, most)).value_or("");
}

} // namespace

bool carries_bytes(const json& payload, std::string_view name)
{
    const json &data = member(payload, name), &packed = member(data, "__bytes");
    return data.is_array() || packed.is_array() || packed.is_binary();
}

Task<Result<std::string>> read_local(App* app, std::string path, std::size_t most, Error too_large)
{
    const std::string named = path_named(*app, path);
    co_return co_await on(app->pool, [=] { return read_whole(named, most, too_large); });
}

Task<Result<std::string>> given_file(App* app, json payload, std::string path_name, std::size_t most, Error too_large)
{
    Result<std::string> bytes;
    const std::string path = text(payload, path_name);
    // The payload wins over a path. An empty list counts as given, so it ends as an empty file and
    // not as a missing one.
    if (carries_bytes(payload, "data")) {
        bytes = payload_bytes(payload, "data");
    } else if (path.empty()) {
        co_return fail("error.fileNotGiven");
    } else {
        bytes = co_await read_local(app, path, most, too_large);
    }
    if (bytes && bytes->empty())
        co_return fail("error.fileEmpty");
    // Bytes from the payload haven't been measured until here.
    if (bytes && bytes->size() > most)
        co_return fail(too_large);
    co_return bytes;
}

} // namespace orvane_yorn::features::files
