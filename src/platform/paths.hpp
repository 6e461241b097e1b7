#pragma once
#include "base/result.hpp"
#include "store/files.hpp"

#include <utility>
#include <vector>

// Looking after files that others name, and temporary ones. All of this blocks.
namespace orvane_yorn::platform {

// A slash or backslash separated name that others gave, as a path that can't leave its folder; else nothing.
std::optional<fs::path> safe_relative(std::string_view name);
// That file, or one of the same last name directly in the folder.
std::optional<fs::path> file_within(const fs::path& folder, std::string_view name);

// What lies in a folder, in the order of the names; nothing when it can't be read.
std::vector<fs::path> entries_of(const fs::path& folder);

// Whether the path lies in the folder, or is it, once links are resolved.
bool is_inside(const fs::path& folder, const fs::path& path);

// ".zip", lower-cased; "" when there is none.
std::string extension(const fs::path& path);

using store::system_error;

// A file or folder in the system's temporary folder, or another one. It goes with the value.
class Temporary {
public:
    // A folder, for its owner only.
    static Result<Temporary> folder(std::string_view prefix, const fs::path& where = {});
    // An empty file, for its owner only.
    static Result<Temporary> file(std::string_view prefix, std::string_view suffix = "");

    Temporary(Temporary&& other) noexcept
        : path(std::exchange(other.path, {}))
    {
    }
    Temporary& operator=(Temporary&& other) noexcept
    {
        std::swap(path, other.path);
        return *this;
    }
    ~Temporary();

    fs::path path;

private:
    explicit Temporary(fs::path path)
        : path(std::move(path))
    {
    }
};

} // namespace orvane_yorn::platform
