#pragma once
#include "base/result.hpp"
#include "store/files.hpp"

#include <cstdint>

// Archives and folders from others, unpacked and copied within limits. Everything here blocks.
namespace orvane_yorn::platform {

enum class ArchiveKind { Zip, Tar };

// What to do with an entry whose name leads out of the folder. Who refuses those wants none either that take detours
// ("a/../b") or that other systems read differently ("a:b").
enum class BadNames { Skip, Refuse };

// What an archive or a folder may cause. Its methods answer false when that is used up.
struct Room {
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
                Room left = {});

// Without links, devices and the like. A folder can't be copied into itself.
Result<> copy_folder(const fs::path& source, const fs::path& target, Room left = {});

} // namespace orvane_yorn::platform
