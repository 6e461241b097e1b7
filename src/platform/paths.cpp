/*
 * Turns names from elsewhere into paths that stay below a folder, compares places on the disk, and
 * makes temporary files and folders. `file_within` relies on `safe_relative` to refuse a name
 * before the disk is asked. A `Temporary` owns what its path names and removes it when destroyed.
 */
#include "platform/paths.hpp"

#include "base/system.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <climits>
#include <fcntl.h>
#include <fmt/format.h>
#include <glib.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orvane_yorn::platform {
namespace {

fs::path resolved(const fs::path& path)
{
    std::error_code problem;
    fs::path canonical = fs::weakly_canonical(path, problem);
    if (problem)
        canonical = fs::absolute(path, problem).lexically_normal();
    // A path that ends in "/" has an empty last element, which would spoil the comparison in
    // `is_inside`; "/a/b/" becomes "/a/b".
    return canonical.has_filename() ? canonical : canonical.parent_path();
}

fs::path temporary_path(std::string_view prefix, std::string_view suffix, fs::path where = {})
{
    std::error_code problem;
    if (where.empty())
        where = fs::temp_directory_path(problem);
    return (problem ? fs::path("/tmp") : where) / fmt::format("{}-{}{}", prefix, to_hex(random_bytes(16)), suffix);
}

} // namespace

std::optional<fs::path> safe_relative(std::string_view name)
{
    // System calls end a name at a zero byte, so they would see another name than the one checked
    // here.
    if (name.contains('\0') || name.size() > PATH_MAX)
        return {};
    fs::path path;
    const std::string slashed = replace_all(name, "\\", "/");
    for (std::string_view piece : split(slashed, '/')) {
        if (piece == ".." || piece.contains(':'))
            return {};
        // Empty pieces are skipped, so a leading slash is lost: "/a\.\b" becomes "a/b".
        if (!piece.empty() && piece != ".")
            path /= piece;
    }
    return path.empty() ? std::nullopt : std::optional(path);
}

std::optional<fs::path> file_within(const fs::path& folder, std::string_view name)
{
    const auto relative = safe_relative(name);
    if (relative)
        for (const fs::path& path : {folder / *relative, folder / relative->filename()})
            if (store::is_file(path))
                return path;
    return {};
}

std::vector<fs::path> entries_of(const fs::path& folder)
{
    std::vector<fs::path> paths;
    std::error_code problem;
    for (fs::directory_iterator entry(folder, problem), end; !problem && entry != end; entry.increment(problem))
        paths.push_back(*entry);
    std::ranges::sort(paths);
    return paths;
}

bool is_inside(const fs::path& folder, const fs::path& path)
{
    const fs::path root = resolved(folder), place = resolved(path);
    // Compares whole elements, not characters: "/data/ab" isn't inside "/data/a".
    return std::ranges::mismatch(root, place).in1 == root.end();
}

std::string extension(const fs::path& path)
{
    const std::string found = path.extension();
    return valid_utf8(found) == found ? lower(found) : "";
}

Result<Temporary> Temporary::folder(std::string_view prefix, const fs::path& where)
{
    std::error_code ignored;
    if (!where.empty())
        fs::create_directories(where, ignored);
    fs::path path = temporary_path(prefix, "", where);
    // Fails if the name exists already, so a folder made by others is never taken over.
    if (mkdir(path.c_str(), 0700) != 0)
        return system_error();
    return Temporary(std::move(path));
}

Result<Temporary> Temporary::file(std::string_view prefix, std::string_view suffix)
{
    fs::path path = temporary_path(prefix, suffix);
    // The descriptor is closed again at once; only the empty file stays.
    if (Descriptor(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600)) < 0)
        return system_error();
    return Temporary(std::move(path));
}

Temporary::~Temporary()
{
    std::error_code ignored;
    // A value that was moved from has an empty path and removes nothing.
    if (!path.empty())
        fs::remove_all(path, ignored);
}

} // namespace orvane_yorn::platform
