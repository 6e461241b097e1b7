#pragma once
#include "store/files.hpp"

namespace orvane_yorn::store {

// A large file that grows beside its destination, as "NAME.TAG.part", and takes its place only when it is whole. Until
// then an earlier file stays as it was. Blocks.
class PartFile {
public:
    // As long as it isn't whole, a link in the folder `notes` leads to it.
    static Result<PartFile> create(const fs::path& destination, const fs::path& notes);
    // Removes the file to which such a link leads, when a crash has left it behind.
    static void remove_abandoned(const fs::path& note);
    PartFile(PartFile&&) = default;
    // Removes what wasn't put into place.
    ~PartFile();

    Result<> write(std::string_view bytes);
    // Forces it to the disk first. Unless it `replaces` what is there, that stays: this one becomes "film (2).mkv".
    Result<> put_into_place(bool replaces);

private:
    PartFile() = default;

    fs::path destination, beside, note;
    Descriptor file;
};

// A regular file of the user's, opened to be read from its beginning. Anything else is refused.
class SourceFile {
public:
    static Result<SourceFile> open(const fs::path& path);

    std::uint64_t size() const { return bytes; }
    // So many bytes at most; 0 at the end.
    Result<std::size_t> read(char* into, std::size_t most);

private:
    SourceFile() = default;

    Descriptor file;
    std::uint64_t bytes = 0;
};

} // namespace orvane_yorn::store
