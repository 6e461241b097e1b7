/*
 * Checks that archives and folders arrive whole in a target folder, that nothing lands outside it,
 * and that the limits on entries and bytes hold. A fixture fills a source folder inside a
 * temporary one; packed() then runs command line tools on it, while odd() writes single entries
 * through libarchive with names and types of the test's choice. Both return a path that goes to
 * unpack(), and the tests look at the target or at the error. The last test takes the path helpers
 * alone.
 */
#include "platform/archive.hpp"
#include "platform/paths.hpp"

#include "support/files.hpp"

#include <archive.h>
#include <archive_entry.h>
#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace platform;
using enum ArchiveKind;

struct Archives : testing::Test {
    Archives()
    {
        put_file(source() / "umläut/a.wav", "sound");
        put_file(source() / "b.txt", "text");
    }

    fs::path source() const { return folder.path / "source"; }
    fs::path target() const { return folder.path / "target"; }

    // Made by the real tools.
    fs::path packed(const std::string& command) const
    {
        // The command runs inside the source folder, so ../packed.archive lies beside it and
        // doesn't pack itself. A tool that isn't installed makes the shell return non-zero and
        // fails the test.
        const std::string line = fmt::format("cd '{}' && {} >/dev/null", source().string(), command);
        EXPECT_EQ(std::system(line.c_str()), 0) << line;
        return folder.path / "packed.archive";
    }

    // With entries that the tools refuse to make.
    fs::path odd(ArchiveKind kind, const std::vector<std::pair<std::string, std::string>>& entries, int type = AE_IFREG)
    {
        const fs::path path = folder.path / "odd";
        ::archive* writer = archive_write_new();
        kind == Zip ? archive_write_set_format_zip(writer) : archive_write_set_format_pax_restricted(writer);
        archive_write_open_filename(writer, path.c_str());
        for (const auto& [name, content] : entries) {
            archive_entry* entry = archive_entry_new();
            archive_entry_set_pathname(entry, name.c_str());
            archive_entry_set_filetype(entry, type);
            archive_entry_set_perm(entry, 0777);
            // A link carries its target instead of data. For a file the size has to be set before
            // the header is written, since tar stores it there.
            if (type == AE_IFLNK)
                archive_entry_set_symlink(entry, content.c_str());
            else
                archive_entry_set_size(entry, la_int64_t(content.size()));
            archive_write_header(writer, entry);
            archive_write_data(writer, content.data(), content.size());
            archive_entry_free(entry);
        }
        // Freeing the writer also closes it, so the archive is complete when the path is returned.
        archive_write_free(writer);
        return path;
    }

    TempFolder folder;
};

TEST_F(Archives, OfAllKindsAreUnpackedAlsoWithUmlautsInNames)
{
    struct {
        ArchiveKind kind;
        const char* command;
    } const cases[] = {{Zip, "7zz a -tzip ../packed.archive ."},
                       {Zip, "7zz a -tzip -mm=LZMA ../packed.archive ."},
                       {Zip, "7zz a -tzip -mm=BZip2 ../packed.archive ."},
                       {Tar, "tar -cf ../packed.archive ."},
                       {Tar, "tar -czf ../packed.archive ."},
                       {Tar, "tar -cJf ../packed.archive ."}};
    for (const auto& [kind, command] : cases) {
        SCOPED_TRACE(command);
        // Files left from the last case would let a failed unpacking pass, and 7zz would add to an
        // archive that is already there.
        fs::remove_all(target());
        fs::remove(folder.path / "packed.archive");
        const Result<> unpacked = unpack(packed(command), target(), kind);
        EXPECT_TRUE(unpacked) << unpacked.error().words;
        EXPECT_EQ(contents(target() / "umläut/a.wav"), "sound");
        EXPECT_EQ(contents(target() / "b.txt"), "text");
    }
}

TEST_F(Archives, NamesInTheLettersOfWindowsAreRead)
{
    // The bytes 94, 81 and e1 are ö, ü and ß in the old DOS code pages and aren't valid UTF-8. The
    // literal is split before e.wav because e is a hex digit and would be read as part of \xe1.
    ASSERT_TRUE(unpack(odd(Zip,
                           {{"T\x94ne/Gr\x81\xe1"
                             "e.wav",
                             "sound"}}),
                       target(), Zip));
    EXPECT_EQ(contents(target() / "Töne/Grüße.wav"), "sound");
}

TEST_F(Archives, NothingIsWrittenOutsideTheFolder)
{
    // Only a/../in stays inside once it is resolved, and becomes in. Backslashes count as
    // separators, so the fourth name climbs out too.
    const std::vector<std::pair<std::string, std::string>> entries = {
        {"../out", "1"}, {"/tmp/out", "2"}, {"a/../../out", "3"}, {"a\\..\\..\\out", "4"}, {"a/../in", "5"}};
    for (ArchiveKind kind : {Zip, Tar}) {
        ASSERT_TRUE(unpack(odd(kind, entries), target(), kind));
        EXPECT_EQ(contents(target() / "in"), "5");
        // A count of one also rules out that a bad name was bent into some other file within the
        // target, or that an empty folder a was left.
        EXPECT_EQ(std::distance(fs::directory_iterator(target()), {}), 1);
        EXPECT_FALSE(fs::exists(folder.path / "out"));
        // When told to refuse, the unpacking fails even for a/../in, which is harmless once
        // resolved, and for a colon.
        for (const char* name : {"../out", "/tmp/out", "a\\..\\..\\out", "a/../in", "a/b:c"})
            EXPECT_EQ(unpack(odd(kind, {{name, ""}}), target(), kind, BadNames::Refuse).error().id, bad_name) << name;
        // Goes to a folder of its own, because the next round counts the entries of the target
        // again.
        EXPECT_TRUE(unpack(odd(kind, {{"./a/b", ""}}), folder.path / "plain", kind, BadNames::Refuse));
    }
}

TEST_F(Archives, LinksAreNeverMade)
{
    ASSERT_TRUE(unpack(odd(Tar, {{"link", "/etc"}}, AE_IFLNK), target(), Tar));
    // The status of the link itself is needed; a plain exists() would follow it to /etc. Tar
    // leaves the entry out, while Zip turns it into a regular file, and both still succeed.
    EXPECT_FALSE(fs::exists(fs::symlink_status(target() / "link")));
    ASSERT_TRUE(unpack(odd(Zip, {{"link", "/etc"}}, AE_IFLNK), target(), Zip));
    EXPECT_TRUE(fs::is_regular_file(fs::symlink_status(target() / "link")));
}

TEST_F(Archives, EncryptedOrDamagedOnesFail)
{
    EXPECT_FALSE(unpack(packed("7zz a -tzip -psecret ../packed.archive ."), target(), Zip));
    // Begins with the signature of a zip entry, so the failure has to come from reading on, not
    // just from an unknown format.
    put_file(folder.path / "damaged", "PK\3\4 and no more");
    EXPECT_FALSE(unpack(folder.path / "damaged", target(), Zip));
    EXPECT_FALSE(unpack(folder.path / "damaged", target(), Tar));
}

TEST_F(Archives, AreBoundedInEntriesAndSize)
{
    auto error_id = [&](const fs::path& archive, ArchiveKind kind, Room most) {
        const Result<> unpacked = unpack(archive, target(), kind, BadNames::Skip, most);
        return unpacked ? 0 : unpacked.error().id;
    };
    const fs::path two = odd(Zip, {{"a", "123"}, {"b", "4567"}});
    // The two files have 3 + 4 = 7 bytes, so {2, 7} fits exactly. One entry or one byte less must
    // fail, each with its own error.
    EXPECT_EQ(error_id(two, Zip, {2, 7}), 0);
    EXPECT_EQ(error_id(two, Zip, {1, 7}), too_many_entries);
    EXPECT_EQ(error_id(two, Zip, {2, 6}), too_large);
    // The folder umläut and two files make 3 entries, which is allowed, but sound and text have 5
    // + 4 = 9 bytes, one above the limit.
    EXPECT_EQ(copy_folder(source(), target(), {3, 8}).error().id, too_large);

    // A few kilobytes that unpack to two gigabytes.
    const fs::path holes = packed("truncate -s 2G big && printf x >>big && tar -cSf ../packed.archive big && rm big");
    // The file is nearly all hole, so the limit of 1 MiB has to count the unpacked size and not
    // the data stored in the archive.
    EXPECT_EQ(error_id(holes, Tar, {10, 1 << 20}), too_large);
}

TEST_F(Archives, FoldersAreCopiedWithoutLinksAndNeverIntoThemselves)
{
    fs::create_symlink("/etc", source() / "link");
    ASSERT_TRUE(copy_folder(source(), target()));
    EXPECT_EQ(contents(target() / "umläut/a.wav"), "sound");
    EXPECT_FALSE(fs::exists(fs::symlink_status(target() / "link")));
    // The target lies inside the folder to be copied, so the copy would keep finding its own
    // output. It must be refused before the new folder is made.
    EXPECT_FALSE(copy_folder(folder.path, target() / "again"));
    EXPECT_FALSE(fs::exists(target() / "again"));
}

TEST(SafeNames, StayInTheirFolder)
{
    // An empty result stands for a refused name as well as for one with nothing left, such as
    // "./.". The last case gives its length, as a view of the plain literal would end before the
    // zero byte.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"a/b", "a/b"}, {"/a//b\\c/./", "a/b/c"},        {"", ""}, {"./.", ""}, {"a/../b", ""}, {"C:\\a", ""},
        {"a:b", ""},    {std::string_view("a\0", 2), ""}};
    for (const auto& [name, expected] : cases)
        EXPECT_EQ(safe_relative(name).value_or("").string(), expected) << name;

    EXPECT_TRUE(is_inside("/a/b", "/a/b"));
    EXPECT_TRUE(is_inside("/a/b/", "/a/b/c"));
    // Whole path parts are compared: /a/bc begins with the text /a/b but isn't in that folder. The
    // case below needs the .. resolved first, which gives /a/c.
    EXPECT_FALSE(is_inside("/a/b", "/a/bc"));
    EXPECT_FALSE(is_inside("/a/b", "/a/b/../c"));
    EXPECT_EQ(extension("a.tar.GZ"), ".gz");
    EXPECT_EQ(extension(".hidden"), "");
}

} // namespace
} // namespace orvane_yorn::tests
