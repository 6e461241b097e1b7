#include "store/files.hpp"

#include "base/log.hpp"
#include "base/system.hpp"
#include "base/text.hpp"

#include <fcntl.h>
#include <glib.h>
#include <unistd.h>

namespace orvane_yorn::store {

Result<std::optional<std::string>> read_file(const fs::path& path, std::size_t most)
{
    // A pipe in the file's place must not make us wait.
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (file < 0 && errno == ENOENT)
        return std::nullopt;
    if (file < 0)
        return system_error();
    std::string bytes;
    char block[16384];
    while (ssize_t count = read(file, block, sizeof block)) {
        if (count < 0 && errno != EINTR)
            return system_error();
        bytes.append(block, std::max<ssize_t>(count, 0));
        if (bytes.size() > most)
            return system_error({EFBIG, std::generic_category()});
    }
    return bytes;
}

std::string bytes_of(const fs::path& path, std::size_t most)
{
    return read_file(path, most).value_or(std::nullopt).value_or("");
}

bool exists(const fs::path& path)
{
    std::error_code ignored;
    return fs::exists(path, ignored);
}

bool is_file(const fs::path& path)
{
    std::error_code ignored;
    return fs::is_regular_file(path, ignored);
}

bool is_folder(const fs::path& path)
{
    std::error_code ignored;
    return fs::is_directory(path, ignored);
}

std::unexpected<Error> system_error(std::error_code problem)
{
    return fail(verbatim(valid_utf8(problem.message())));
}

std::unexpected<Error> not_written(int number)
{
    return fail("error.fileNotWritten", {{"error", system_error({number, std::generic_category()}).error()}});
}

bool write_all(int file, std::string_view bytes)
{
    while (!bytes.empty()) {
        const ssize_t count = write(file, bytes.data(), bytes.size());
        if (count < 0 && errno != EINTR)
            return false;
        bytes.remove_prefix(std::max<ssize_t>(count, 0));
    }
    return true;
}

Result<> write_atomic(const fs::path& path, std::string_view bytes, unsigned mode)
{
    std::error_code problem;
    if (path.has_parent_path())
        fs::create_directories(path.parent_path(), problem);
    if (problem)
        return not_written(problem.value());

    // A name has 255 bytes at most, and 50 letters have 200.
    const fs::path beside = path.parent_path()
        / fmt::format("{}.tmp-{}", cut_chars(valid_utf8(path.stem().string()), 50), to_hex(random_bytes(16)));
    const Descriptor file(open(beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    if (file < 0 || !write_all(file, bytes) || fsync(file) != 0 || rename(beside.c_str(), path.c_str()) != 0) {
        const int why = errno;
        unlink(beside.c_str());
        return not_written(why);
    }
    fsync(Descriptor(open(path.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)));
    return {};
}

fs::path link_target(const fs::path& path)
{
    std::error_code problem;
    const fs::path target = fs::is_symlink(path, problem) ? fs::weakly_canonical(path, problem) : path;
    return problem || target.empty() ? path : target;
}

Result<> write_chosen_file(const fs::path& path, std::string_view bytes, unsigned mode)
{
    const fs::path target = link_target(path);
    std::error_code problem;
    const fs::file_status before = fs::status(target, problem);
    const bool is_new = !fs::exists(before);
    Result<> written = write_atomic(target, bytes, is_new ? mode : unsigned(before.permissions()));
    if (written && !is_new)
        fs::permissions(target, before.permissions(), problem); // whatever the user's mask takes away
    return written;
}

Result<> write_at(const fs::path& path, std::size_t at, std::string_view bytes)
{
    std::error_code problem;
    fs::create_directories(path.parent_path(), problem);
    const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
    if (file < 0 || lseek(file, off_t(at), SEEK_SET) < 0 || !write_all(file, bytes))
        return not_written(errno);
    return {};
}

void remove_unfinished(const fs::path& folder)
{
    std::error_code ignored;
    for (const auto& entry : fs::directory_iterator(folder, ignored)) {
        const std::string name = entry.path().filename().string(), ending = fs::path(name).extension().string();
        if (ending.size() == 37 && ending.starts_with(".tmp-") && from_hex(ending.substr(5)))
            fs::remove(entry.path(), ignored);
    }
}

std::string free_name_for_copy(const fs::path& path)
{
    std::string copy;
    for (std::int64_t stamp = now_ms(); copy.empty() || access(copy.c_str(), F_OK) == 0; ++stamp)
        copy = fmt::format("{}.corrupt-{}", path.string(), stamp);
    return copy;
}

Result<> quarantine(const fs::path& path)
{
    auto bytes = TRY(read_file(path, SIZE_MAX));
    if (!bytes)
        return {};
    const std::string copy = free_name_for_copy(path);
    Result<> copied = write_atomic(copy, *bytes);
    if (copied)
        log::warn("quarantined unreadable {} to {}", path.filename().string(), copy);
    return copied;
}

} // namespace orvane_yorn::store
