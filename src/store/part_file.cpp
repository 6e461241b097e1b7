#include "store/part_file.hpp"

#include "base/system.hpp"
#include "base/text.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orvane_yorn::store {
namespace {

constexpr std::size_t longest_name = 255;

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

// "film (2).mkv" is the second "film.mkv". A server's names may be longer than files' names here.
fs::path numbered(const fs::path& wanted, int number)
{
    std::string stem = wanted.stem(), ending = wanted.extension();
    const std::string mark = number > 1 ? fmt::format(" ({})", number) : "";
    if (stem.size() + mark.size() + ending.size() > longest_name) {
        stem = cut_chars(valid_utf8(stem), 50); // 200 bytes at most
        ending = cut_chars(valid_utf8(ending), 10);
    }
    return wanted.parent_path() / (stem + mark + ending);
}

// False, with EEXIST, where a file is that mustn't be replaced.
bool move(const fs::path& from, const fs::path& to, bool replaces)
{
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), replaces ? 0 : RENAME_NOREPLACE) == 0)
        return true;
    if (replaces || errno != EINVAL)
        return false;
    // Some network drives know only the rename that replaces. There an empty file takes the name first.
    const Descriptor placeholder(open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (placeholder < 0 || rename(from.c_str(), to.c_str()) == 0)
        return placeholder >= 0;
    const int why = errno;
    unlink(to.c_str());
    errno = why;
    return false;
}

} // namespace

Result<PartFile> PartFile::create(const fs::path& destination, const fs::path& notes)
{
    const std::string tag = to_hex(random_bytes(4));
    PartFile part;
    part.destination = destination;
    part.beside = name_beside(destination, ending_with(tag));
    part.note = notes / tag;
    std::error_code ignored;
    fs::create_directory(notes, ignored);
    fs::create_symlink(fs::absolute(part.beside, ignored), part.note, ignored); // first: a crash may come at any moment
    part.file = Descriptor(open(part.beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (part.file < 0) {
        const auto failure = system_error();
        fs::remove(part.note, ignored);
        return failure;
    }
    return part;
}

void PartFile::remove_abandoned(const fs::path& note)
{
    std::error_code ignored;
    const fs::path file = fs::read_symlink(note, ignored);
    if (file.string().ends_with(ending_with(note.filename())))
        unlink(file.c_str());
    unlink(note.c_str());
}

PartFile::~PartFile()
{
    if (file < 0)
        return;
    unlink(beside.c_str());
    unlink(note.c_str());
}

Result<> PartFile::write(std::string_view bytes)
{
    return write_all(file, bytes) ? Result<>() : system_error();
}

Result<> PartFile::put_into_place(bool replaces)
{
    if (fsync(file) != 0)
        return system_error();
    for (int number = 1; !move(beside, numbered(destination, number), replaces); ++number)
        if (errno != EEXIST)
            return system_error();
    file = Descriptor();
    unlink(note.c_str());
    return {};
}

Result<SourceFile> SourceFile::open(const fs::path& path)
{
    SourceFile source;
    // A pipe in the file's place must not make us wait.
    source.file = Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat found{};
    if (source.file < 0 || fstat(source.file, &found) != 0)
        return system_error();
    if (!S_ISREG(found.st_mode))
        return system_error({S_ISDIR(found.st_mode) ? EISDIR : EINVAL, std::generic_category()});
    source.bytes = found.st_size;
    return source;
}

Result<std::size_t> SourceFile::read(char* into, std::size_t most)
{
    for (;;) {
        const ssize_t count = ::read(file, into, most);
        if (count >= 0)
            return std::size_t(count);
        if (errno != EINTR)
            return system_error();
    }
}

} // namespace orvane_yorn::store
