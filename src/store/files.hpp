#pragma once
#include "base/descriptor.hpp"
#include "base/result.hpp"

#include <filesystem>
#include <optional>
#include <string_view>

namespace orvane_yorn {

namespace fs = std::filesystem;

// These block: on the core only for small documents.
namespace store {

inline constexpr std::size_t largest_file = 64 << 20;

// Nothing when the file doesn't exist; the system's text for every other failure, and for more than `most` bytes.
Result<std::optional<std::string>> read_file(const fs::path& path, std::size_t most = largest_file);
// The same for who doesn't ask why there is nothing: "".
std::string bytes_of(const fs::path& path, std::size_t most = largest_file);

// What a link leads to counts, and what can't be looked at isn't there.
bool exists(const fs::path& path);
bool is_file(const fs::path& path);
bool is_folder(const fs::path& path);

// Writes beside the target, forces that to the disk and renames it: a reader sees the old file or the new one.
// Missing folders are made.
Result<> write_atomic(const fs::path& path, std::string_view bytes, unsigned mode = 0600);
// The same for a file of the user's own choice: a symbolic link stays and its target is written, and an existing file
// keeps its rights. `mode` is for a new one.
Result<> write_chosen_file(const fs::path& path, std::string_view bytes, unsigned mode = 0666);
// Into a file that grows, from that byte on. It is made when it's missing, with its folder, and not forced to the disk.
Result<> write_at(const fs::path& path, std::size_t at, std::string_view bytes);
// Where a symbolic link leads; any other path as it is.
fs::path link_target(const fs::path& path);
// What a killed program has left in the folder while it wrote. Nobody may be writing there now.
void remove_unfinished(const fs::path& folder);
// False when it can't; `errno` says why.
bool write_all(int file, std::string_view bytes);

// The system's own words.
std::unexpected<Error> system_error(std::error_code problem = {errno, std::generic_category()});
// That a file wasn't written, for this reason.
std::unexpected<Error> not_written(int number);

// Copies a file to "NAME.corrupt-MILLISECONDS". Without that copy it must not be replaced.
Result<> quarantine(const fs::path& path);
// Beside the file, with ".corrupt-" and the time.
std::string free_name_for_copy(const fs::path& path);

} // namespace store
} // namespace orvane_yorn
