#pragma once
#include "base/result.hpp"
#include "store/files.hpp"

#include <utility>
#include <vector>

// Archives and folders from others, unpacked and copied within limits. Everything here blocks.
namespace orvane_yorn::platform {

enum class ArchiveKind { Zip, Tar };

// What to do with an entry whose name leads out of the folder.
enum class BadNames { Skip, Refuse };

// What an archive or a folder may cause. Its methods answer false when that is used up.
struct Allowance {
    std::size_t entries = 20'000;
    std::uint64_t bytes = 1 << 30;

    bool take_entry() { return entries > 0 && entries-- > 0; }
    bool take_bytes(std::uint64_t count) { return count <= bytes && (bytes -= count, true); }
};

// The ids of the errors of `unpack` and `copy_folder` that a caller has words of its own for.
inline constexpr int too_many_entries = -1;
inline constexpr int too_large = -2;
inline constexpr int bad_name = -3;

// Makes plain files and folders only: no links, no stored permissions. What was written before a failure stays.
Result<> unpack(const fs::path& archive, const fs::path& folder, ArchiveKind kind, BadNames bad_names = BadNames::Skip,
                Allowance left = {});

// Without links, devices and the like. A folder can't be copied into itself.
Result<> copy_folder(const fs::path& source, const fs::path& target, Allowance left = {});

// The name of an archive's entry as a path below its folder; nothing when it leads out of it.
std::optional<fs::path> enclosed_name(std::string_view name);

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

// A file or folder in the system's temporary folder. It goes with the value.
class Temporary {
public:
    // A folder, for its owner only.
    static Result<Temporary> folder(std::string_view prefix);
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
