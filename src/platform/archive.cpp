/*
 * Unpacks ZIP and tar archives and copies folders, charging entries and file contents to a Room so
 * that a small archive can't fill the disk. unpack reads one header after another, turns each
 * stored name into a path below the target folder, and lets unpack_entry write it by its type.
 * copy_folder walks a tree recursively instead. Both hand their own copy of the Room down by
 * reference, so one budget covers the whole job and the caller's Room stays as it was.
 */
#include "platform/archive.hpp"

#include "base/glib.hpp"
#include "base/text.hpp"
#include "platform/paths.hpp"

#include <archive.h>
#include <archive_entry.h>
#include <climits>
#include <clocale>
#include <fcntl.h>

namespace orvane_yorn::platform {
namespace {

// Copying keeps a folder open for each level, and the program has only so many files.
constexpr int most_levels = 50;

// The library reads names in the thread's locale, and drops what that has no letters for.
class Utf8Names {
public:
    // If newlocale fails, uselocale gets null, which changes nothing and only answers the current
    // locale. The thread then keeps its own.
    Utf8Names()
        : mine(newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr))
        , before(uselocale(mine))
    {
    }
    Utf8Names(const Utf8Names&) = delete;
    ~Utf8Names()
    {
        // The old locale has to be back in use before the new one is freed, since freeing a locale
        // in use is undefined.
        uselocale(before);
        if (mine)
            freelocale(mine);
    }

private:
    // The order counts: members are initialized as declared, and `before` is set by a call that
    // needs `mine`.
    locale_t mine, before;
};

struct Close {
    void operator()(::archive* reader) const { archive_read_free(reader); }
};
using Reader = std::unique_ptr<::archive, Close>;

Reader open_reader(ArchiveKind kind)
{
    Reader reader(archive_read_new());
    if (kind == ArchiveKind::Zip) {
        // The seekable reader goes by the directory at the end of a ZIP, so it needs a file and
        // not a stream.
        archive_read_support_format_zip_seekable(reader.get());
        return reader;
    }
    archive_read_support_format_tar(reader.get());
    // Not "all", which would start other programs for some kinds.
    for (auto add :
         {archive_read_support_filter_gzip, archive_read_support_filter_bzip2, archive_read_support_filter_xz,
          archive_read_support_filter_lzma, archive_read_support_filter_zstd, archive_read_support_filter_compress})
        add(reader.get());
    return reader;
}

std::unexpected<Error> reader_error(const Reader& reader)
{
    const char* text = archive_error_string(reader.get());
    return fail(verbatim(text ? valid_utf8(text) : "Unrecognized archive format"));
}

Result<> make_folder(const fs::path& folder)
{
    std::error_code problem;
    fs::create_directories(folder, problem);
    return problem ? Result<>(system_error(problem)) : Result<>();
}

Result<Descriptor> create(const fs::path& path)
{
    // An archive may list a file before its folder, or never list the folder at all.
    TRY(make_folder(path.parent_path()));
    // A later entry of the same name replaces the earlier content. The mode is the usual one less
    // the umask, not the one stored in the archive.
    Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    if (file < 0)
        return system_error();
    return file;
}

Result<> copy_data(const Reader& reader, const fs::path& target, Room& left)
{
    const Descriptor file = TRY(create(target));
    char block[65536];
    while (const la_ssize_t count = archive_read_data(reader.get(), block, sizeof block)) {
        // ARCHIVE_RETRY is negative too, so it has to be tested before the errors.
        if (count == ARCHIVE_RETRY)
            continue;
        if (count < 0)
            return reader_error(reader);
        // Counts the bytes really unpacked, not the size that the header claims, and does so
        // before they are written.
        if (!left.take_bytes(count))
            return fail("error.archiveTooLarge", {}, too_large);
        if (!store::write_all(file, {block, std::size_t(count)}))
            return system_error();
    }
    return {};
}

Result<> copy_file(const fs::path& source, const fs::path& target, Room& left)
{
    std::error_code problem;
    const std::uintmax_t size = fs::file_size(source, problem);
    // The whole size is charged before the copy starts. If the size can't be read, nothing is
    // charged or copied and that problem is answered.
    if (!problem && !left.take_bytes(size))
        return fail("error.folderTooLarge", {}, too_large);
    if (!problem)
        fs::copy_file(source, target, fs::copy_options::overwrite_existing, problem);
    return problem ? Result<>(system_error(problem)) : Result<>();
}

// Windows packs names in the letters of its oldest programs, and doesn't say so.
std::string entry_name(archive_entry* entry)
{
    const char* stored = archive_entry_pathname(entry);
    const std::string name = stored ? stored : "";
    const std::string readable = valid_utf8(name);
    if (readable == name)
        return name;
    // Names that are valid UTF-8 have returned above. For others, the byte 0x84 becomes "ä" here,
    // so "K\x84se" gives "Käse". If the conversion yields nothing, the repaired UTF-8 is used.
    const std::string converted = take_text(g_convert(name.c_str(), -1, "UTF-8", "CP850", nullptr, nullptr, nullptr));
    return converted.empty() ? readable : converted;
}

// An entry's name as a path below its folder; nothing when it leads out of it.
std::optional<fs::path> enclosed_name(std::string_view name)
{
    const std::string slashed = replace_all(name, "\\", "/");
    const bool has_drive = slashed.size() >= 2 && slashed[1] == ':' && g_ascii_isalpha(slashed[0]);
    if (name.empty() || name.size() > PATH_MAX || name.contains('\0') || slashed.starts_with('/') || has_drive)
        return {};
    std::vector<std::string_view> pieces;
    for (std::string_view piece : split(slashed, '/')) {
        // A step up is fine while there is a piece to drop: "a/../b" gives "b", but "a/../../b"
        // finds none left at the second ".." and is turned down. Names like "./" or "a/.." give an
        // empty path, which means the folder itself and differs from no answer.
        if (piece == ".." && pieces.empty())
            return {};
        if (piece == "..")
            pieces.pop_back();
        else if (!piece.empty() && piece != ".")
            pieces.push_back(piece);
    }
    fs::path path;
    for (std::string_view piece : pieces)
        path /= piece;
    return path;
}

Result<> unpack_entry(const Reader& reader, archive_entry* entry, const fs::path& folder, const fs::path& name,
                      ArchiveKind kind, Room& left)
{
    const fs::path target = folder / name;
    const auto type = archive_entry_filetype(entry);
    if (type == AE_IFDIR)
        return make_folder(target);
    // Asked before the regular type, because a hard link can carry that type as well.
    if (const char* link = archive_entry_hardlink_utf8(entry)) {
        // A second name of an earlier entry.
        const auto earlier = enclosed_name(link);
        // The link's own target goes through enclosed_name too, so it can't bring in a file from
        // outside the folder. A link to itself, or to something not unpacked yet, is passed over
        // without an error. A copy costs its full size again.
        return earlier && store::is_file(folder / *earlier) && folder / *earlier != target
            ? copy_file(folder / *earlier, target, left)
            : Result<>();
    }
    if (type == AE_IFREG)
        return copy_data(reader, target, left);
    // Links in a tar, and devices, pipes and sockets in both kinds, are left out without an error.
    if (kind == ArchiveKind::Tar || type != AE_IFLNK)
        return {};
    // A ZIP keeps where a link leads as the entry's content.
    const char* content = archive_entry_symlink_utf8(entry);
    // The result is a plain file with the link's destination as its text, so nothing later can
    // follow it.
    const Descriptor file = TRY(create(target));
    return store::write_all(file, content ? content : "") ? Result<>() : system_error();
}

Result<> copy_below(const fs::path& source, const fs::path& target, Room& left, int levels = most_levels)
{
    // The top folder starts with 50 levels and each one below gets one less, so 49 nested folders
    // are copied and a 50th fails.
    if (levels == 0)
        return fail("error.folderTooMany");
    TRY(make_folder(target));
    std::error_code problem;
    for (fs::directory_iterator entry(source, problem), end; !problem && entry != end; entry.increment(problem)) {
        // This doesn't follow links, so a link is neither a folder nor a regular file below and is
        // left out. It still costs an entry.
        const fs::file_status status = entry->symlink_status(problem);
        if (problem)
            break;
        if (!left.take_entry())
            return fail("error.folderTooMany", {}, too_many_entries);
        const fs::path copy = target / entry->path().filename();
        Result<> copied;
        if (fs::is_directory(status))
            copied = copy_below(*entry, copy, left, levels - 1);
        else if (fs::is_regular_file(status))
            copied = copy_file(*entry, copy, left);
        if (!copied)
            return copied;
    }
    // The loop also ends when reading the folder fails, and that problem is reported here.
    return problem ? Result<>(system_error(problem)) : Result<>();
}

} // namespace

Result<> unpack(const fs::path& archive, const fs::path& folder, ArchiveKind kind, BadNames bad_names, Room left)
{
    // Declared before the reader, so the locale outlasts every use of it.
    const Utf8Names names;
    const Reader reader = open_reader(kind);
    if (archive_read_open_filename(reader.get(), archive.c_str(), 65536) != ARCHIVE_OK)
        return reader_error(reader);
    archive_entry* entry = nullptr;
    for (;;) {
        const int outcome = archive_read_next_header(reader.get(), &entry);
        if (outcome == ARCHIVE_EOF)
            return {};
        if (outcome == ARCHIVE_RETRY)
            continue;
        // A warning still leaves a usable entry. Only codes below ARCHIVE_WARN, which are failed
        // and fatal, end the work.
        if (outcome < ARCHIVE_WARN)
            return reader_error(reader);
        // Entries that are skipped further down count as well.
        if (!left.take_entry())
            return fail("error.archiveTooMany", {}, too_many_entries);
        const std::string stored = entry_name(entry);
        const auto name = enclosed_name(stored);
        // "../x" has no enclosed name, so it is refused or skipped as the caller chose. A name
        // that stays inside but fails safe_relative is refused under Refuse, while under Skip it
        // is unpacked at its enclosed path.
        const bool is_plain = name && (name->empty() || safe_relative(stored));
        if (!is_plain && bad_names == BadNames::Refuse)
            return fail(verbatim(stored, bad_name));
        if (!name || name->empty())
            continue;
        // Counts the pieces of the path, so "a/b/c" has 3. One entry that is too deep fails the
        // whole archive.
        if (std::distance(name->begin(), name->end()) > most_levels)
            return fail("error.archiveTooMany");
        TRY(unpack_entry(reader, entry, folder, *name, kind, left));
    }
}

Result<> copy_folder(const fs::path& source, const fs::path& target, Room left)
{
    // Otherwise the walk could come upon its own copies and copy them again.
    if (is_inside(source, target))
        return fail("error.folderInItself");
    return copy_below(source, target, left);
}

} // namespace orvane_yorn::platform
