#include "store/part_file.hpp"

#include "base/system.hpp"
#include "base/text.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orvane_yorn::store {
namespace {

constexpr std::size_t longest_name = 255;

std::unexpected<Error> system_failure(int number = errno)
{
    return fail(verbatim(valid_utf8(std::generic_category().message(number))));
}

std::string ending_with(const std::string& tag)
{
    return fmt::format(".{}.part", tag);
}

fs::path name_beside(const fs::path& destination, const std::string& ending)
{
    std::string name = destination.filename().string();
    name.resize(std::min(name.size(), longest_name - ending.size()));
    return destination.parent_path() / (name + ending);
}

} // namespace

Result<PartFile> PartFile::create(const fs::path& destination, const fs::path& notes)
{
    const std::string tag = to_hex(random_bytes(4));
    fs::path beside = name_beside(destination, ending_with(tag));
    std::error_code ignored;
    fs::create_directory(notes, ignored);
    fs::create_symlink(fs::absolute(beside, ignored), notes / tag, ignored); // first: a crash may come at any moment
    const int descriptor = ::open(beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (descriptor < 0) {
        const auto failure = system_failure();
        fs::remove(notes / tag, ignored);
        return failure;
    }
    return PartFile(destination, std::move(beside), notes / tag, descriptor);
}

void PartFile::remove_abandoned(const fs::path& note)
{
    std::error_code ignored;
    const fs::path file = fs::read_symlink(note, ignored);
    if (file.string().ends_with(ending_with(note.filename())))
        unlink(file.c_str());
    unlink(note.c_str());
}

PartFile::PartFile(fs::path destination, fs::path beside, fs::path note, int descriptor)
    : destination(std::move(destination))
    , beside(std::move(beside))
    , note(std::move(note))
    , descriptor(descriptor)
{
}

PartFile::PartFile(PartFile&& other) noexcept
    : destination(std::move(other.destination))
    , beside(std::move(other.beside))
    , note(std::move(other.note))
    , descriptor(std::exchange(other.descriptor, -1))
{
}

PartFile::~PartFile()
{
    if (descriptor < 0)
        return;
    close(descriptor);
    unlink(beside.c_str());
    unlink(note.c_str());
}

Result<> PartFile::write(std::string_view bytes)
{
    while (!bytes.empty()) {
        const ssize_t count = ::write(descriptor, bytes.data(), bytes.size());
        if (count < 0 && errno != EINTR)
            return system_failure();
        bytes.remove_prefix(std::max<ssize_t>(count, 0));
    }
    return {};
}

Result<> PartFile::put_into_place()
{
    if (fsync(descriptor) != 0 || rename(beside.c_str(), destination.c_str()) != 0)
        return system_failure();
    close(std::exchange(descriptor, -1));
    unlink(note.c_str());
    return {};
}

Result<SourceFile> SourceFile::open(const fs::path& path)
{
    // A pipe in the file's place must not make us wait.
    SourceFile file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK), 0);
    struct stat found{};
    if (file.descriptor < 0 || fstat(file.descriptor, &found) != 0)
        return system_failure();
    if (S_ISDIR(found.st_mode))
        return system_failure(EISDIR);
    if (!S_ISREG(found.st_mode))
        return system_failure(EINVAL);
    file.bytes = found.st_size;
    return file;
}

SourceFile::SourceFile(int descriptor, std::uint64_t bytes)
    : descriptor(descriptor)
    , bytes(bytes)
{
}

SourceFile::SourceFile(SourceFile&& other) noexcept
    : descriptor(std::exchange(other.descriptor, -1))
    , bytes(other.bytes)
{
}

SourceFile::~SourceFile()
{
    if (descriptor >= 0)
        close(descriptor);
}

Result<std::size_t> SourceFile::read(char* into, std::size_t most)
{
    for (;;) {
        const ssize_t count = ::read(descriptor, into, most);
        if (count >= 0)
            return std::size_t(count);
        if (errno != EINTR)
            return system_failure();
    }
}

} // namespace orvane_yorn::store
