/*
 * Writes files on the pool and keeps their folder near a size limit by deleting those that were
 * changed longest ago. Each write adds to a counter for its folder, and make_room reads the whole
 * folder only when that counter passes its threshold, as reading it each time would be slow.
 */
#include "features/disk_cache.hpp"

#include "platform/paths.hpp"

namespace orvane_yorn {
namespace {

constexpr std::uintmax_t most_bytes = 256 << 20;
constexpr std::uintmax_t bytes_between_looks = 16 << 20;

// By folder: what has been written since the last look at all of it.
struct Written {
    std::map<fs::path, std::uintmax_t> since_look;
};

void make_room(const fs::path& folder)
{
    std::vector<std::tuple<fs::file_time_type, std::uintmax_t, fs::path>> files;
    std::uintmax_t all = 0;
    for (const fs::path& path : platform::entries_of(folder)) {
        std::error_code problem;
        const std::uintmax_t size = fs::file_size(path, problem);
        const fs::file_time_type time = problem ? fs::file_time_type() : fs::last_write_time(path, problem);
        if (problem)
            continue;
        files.emplace_back(time, size, path);
        all += size;
    }
    // Tuples compare by their first member, so the oldest time comes first.
    std::ranges::sort(files);
    for (const auto& [time, size, path] : files) {
        if (all <= most_bytes)
            return;
        std::error_code ignored;
        // A file that can't be removed still counts, and the next one has to go instead.
        if (fs::remove(path, ignored))
            all -= size;
    }
}

} // namespace

Task<bool> keep_on_disk(App* app, fs::path path, std::string bytes)
{
    // The first one of a run looks as well.
    auto& since_look = app->part<Written>().since_look;
    // A new folder starts at the threshold itself, so one byte more is enough for a look.
    std::uintmax_t& written = since_look.try_emplace(path.parent_path(), bytes_between_looks).first->second;
    written += bytes.size();
    const bool looks = written > bytes_between_looks;
    // Reset before the wait, so that writes begun meanwhile count anew and don't all look too.
    if (looks)
        written = 0;
    auto write = [path, looks, bytes = std::move(bytes)] {
        const Result<> kept = store::write_atomic(path, bytes);
        if (looks)
            make_room(path.parent_path());
        return kept;
    };
    const Result<> kept = co_await on(app->pool, std::move(write));
    if (!kept)
        log::warn("[{}] {}", path.parent_path().filename().string(), i18n::plain(kept.error()));
    co_return kept.has_value();
}

} // namespace orvane_yorn
