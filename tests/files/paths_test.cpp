/*
 * Pins down, in tables of input and expected result, how typed paths and names from a server are
 * turned into one form. The functions under test are called directly, without a session or a
 * server, so each row stands for itself.
 */
#include "features/files/paths.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::features::files::paths {
namespace {

TEST(FilePaths, FoldersComeOutInOneForm)
{
    // A backslash parts folders only if the path doesn't begin with a slash: "a\b\" becomes
    // "/a/b", but "/a\b" keeps it as part of a name. Blanks in front are cut and those at the end
    // stay, since a folder's name may end in one.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"", "/", "/"},
        {"  ", "/", "/"},
        {"docs", "/docs", "/docs/"},
        {"/docs/", "/docs", "/docs/"},
        {"//a///b//", "/a/b", "/a/b/"},
        {"a\\b\\", "/a/b", "/a/b/"},
        {" /Music ", "/Music ", "/Music /"},
        {"/a\\b", "/a\\b", "/a\\b/"},
    };
    for (const auto& [typed, folder, with_slash] : cases) {
        EXPECT_EQ(normalize_dir(typed), folder) << typed;
        EXPECT_EQ(with_trailing_slash(typed), with_slash) << typed;
    }
}

TEST(FilePaths, APathAndANameGiveFolderAndFile)
{
    struct Case {
        std::int64_t channel;
        const char *path, *name, *dir, *file, *full;
    };
    // A name that begins with a slash overrides the path. In channel 0, "avatar" and "icon_" with
    // a number move into the name with their slash and leave the folder empty, but only at the
    // root: "/docs" with "icon_5" stays an ordinary file, as does "icon_1a".
    const Case cases[] = {
        {5, "/docs", "report.pdf", "/docs", "report.pdf", "/docs/report.pdf"},
        {5, "docs/sub", "file", "/docs/sub", "file", "/docs/sub/file"},
        {5, "/docs/", "/other/x.txt", "/other", "x.txt", "/other/x.txt"},
        {5, "", "x", "/", "x", "/x"},
        {5, "/", "", "/", "", "/"},
        {5, "/a/b/", "", "/a/b", "", "/a/b/"},
        {5, "/Music ", "a.mp3", "/Music ", "a.mp3", "/Music /a.mp3"},
        {5, "\\music\\", "song.mp3", "/music", "song.mp3", "/music/song.mp3"},
        {5, "/", "docs\\a.txt", "/", "docs\\a.txt", "/docs\\a.txt"},
        {5, "/", "avatar", "/", "avatar", "/avatar"},
        {0, "/", "avatar", "", "/avatar", "/avatar"},
        {0, "/", "ICON_-5", "", "/ICON_-5", "/ICON_-5"},
        {0, "/", "icon_1a", "/", "icon_1a", "/icon_1a"},
        {0, "/docs", "icon_5", "/docs", "icon_5", "/docs/icon_5"},
    };
    for (const Case& it : cases) {
        const FtPath found = resolve_for_channel(it.channel, it.path, it.name);
        EXPECT_EQ(std::tie(found.dir, found.name, found.full), std::tuple(it.dir, it.file, it.full)) << it.full;
    }
}

TEST(FilePaths, NamesTellIconsAndAvatars)
{
    const std::pair<const char*, std::optional<std::int64_t>> names[] = {
        {"icon_123", 123}, {"/ICON_7", 7}, {"icon_-7", -7},
        {"icon_+5", {}},   {"icon_", {}},  {"icon_99999999999999999999", {}},
    };
    for (const auto& [name, id] : names)
        EXPECT_EQ(icon_id_from_name(name), id) << name;
    // The decoded bytes are written as half-bytes with the letters a to p: 01 02 03 04 gives "ab",
    // "ac", "ad", "ae". The URL-safe alphabet works too: "-_8=" is FB FF, thus "plpp".
    EXPECT_EQ(avatar_file_id("AQIDBA=="), "abacadae");
    EXPECT_EQ(avatar_file_id("-_8="), "plpp");
    EXPECT_EQ(avatar_file_id("  "), std::nullopt);
}

TEST(FilePaths, OnlyWhatCanBeUsedIsListed)
{
    const json shown = {{"name", "a&b\u200D"}, {"path", "/d"}, {"size", 12}, {"type", "file"}, {"datetime", 7}};
    EXPECT_EQ(file_entry({{"name", "a\ab\u200D"}, {"size", "12.9"}, {"type", "1"}, {"mtime", "7"}}, "/d", 5), shown);
    // A negative size becomes 0. A "datetime" of 0 is left out and isn't replaced by "mtime",
    // which counts only where "datetime" is missing.
    const json folder = {{"name", "icon_42"}, {"path", "/d"}, {"size", 0}, {"type", "directory"}};
    EXPECT_EQ(
        file_entry({{"name", "icon_42"}, {"size", "-5"}, {"type", "0"}, {"datetime", "0"}, {"mtime", "7"}}, "/d", 5),
        folder);
    // The last argument is 0 here, and that hides "icon_42"; with 5 above, the same name is
    // listed.
    for (const char* hidden : {"", ".", "..", "icon_42", "\u200B"})
        EXPECT_EQ(file_entry({{"name", hidden}}, "/d", 0), std::nullopt);
}

} // namespace
} // namespace orvane_yorn::features::files::paths
