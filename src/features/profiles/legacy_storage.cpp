/*
 * Reads wanted values out of a LevelDB folder by way of a temporary copy. The files are copied,
 * the copy is opened, and a single walk over its entries decodes each key and keeps the values
 * whose name was asked for. Failures to copy, open or walk become one kind of error, while a name
 * that isn't found just stays without a value.
 */
#include "features/profiles/legacy_storage.hpp"

#include "base/encodings.hpp"
#include "base/text.hpp"
#include "platform/paths.hpp"

#include <leveldb/db.h>

namespace orvane_yorn::features::profiles::legacy_storage {
namespace {

// LevelDB makes its own LOCK file on opening, so the copy does without this one.
std::error_code copy_files(const fs::path& from, const fs::path& to)
{
    // Stepping the directory iterator can throw as well as copying, so the whole loop stands
    // inside the try.
    try {
        for (const fs::directory_entry& entry : fs::directory_iterator(from))
            if (entry.is_regular_file() && entry.path().filename() != "LOCK")
                fs::copy_file(entry, to / entry.path().filename());
    } catch (const fs::filesystem_error& problem) {
        return problem.code();
    }
    return {};
}

// _ORIGIN 00 01 NAME
std::optional<std::string_view> name_in(std::string_view key)
{
    // The test for npos must come before substr, because npos + 1 wraps to 0. For "_app", 00, 01,
    // "nick" the end is 4 and the name starts at 6.
    const std::size_t end = key.find('\0');
    if (!key.starts_with('_') || end == key.npos || key.substr(end + 1, 1) != "\x01")
        return {};
    return key.substr(end + 2);
}

// 01 LATIN-1, or 00 UTF-16
std::optional<std::string> text_in(std::string_view value)
{
    if (value.starts_with('\x01'))
        return from_latin1(value.substr(1));
    if (value.starts_with('\0'))
        if (DecodedText decoded = from_utf16(value.substr(1), std::endian::little); decoded.whole)
            return decoded.text;
    return {};
}

std::unexpected<Error> unreadable(const Error& reason)
{
    return fail("error.oldUnreadable", {{"error", reason}});
}

} // namespace

Result<Values> read_values(const fs::path& folder, const std::vector<std::string>& names)
{
    if (!store::is_folder(folder))
        return fail("error.oldNoData", {{"path", valid_utf8(folder.string())}});
    const Result<platform::Temporary> copy = platform::Temporary::folder("orvane-yorn-legacy");
    if (!copy)
        return unreadable(copy.error());
    if (std::error_code problem = copy_files(folder, copy->path))
        return unreadable(verbatim(problem.message()));
    leveldb::DB* opened = nullptr;
    // With default options a folder that holds no database is an error; none is created.
    if (leveldb::Status status = leveldb::DB::Open({}, copy->path, &opened); !status.ok())
        return unreadable(verbatim(status.ToString()));
    const std::unique_ptr<leveldb::DB> database(opened);

    Values values(names.size());
    // LevelDB wants iterators deleted before their database. Locals are destroyed in reverse
    // order, so the iterator goes first, then the database, then the temporary copy.
    const std::unique_ptr<leveldb::Iterator> entry(database->NewIterator({}));
    for (entry->SeekToFirst(); entry->Valid(); entry->Next()) {
        const std::string key = entry->key().ToString();
        // A key of another form gives no name and so matches nothing. The origin is ignored: if
        // two origins share a name, the later key wins.
        if (auto wanted = std::find(names.begin(), names.end(), name_in(key)); wanted != names.end())
            values[wanted - names.begin()] = text_in(entry->value().ToString());
    }
    // Valid() also turns false on a read error, so only the status tells a full walk from a broken
    // one.
    if (!entry->status().ok())
        return unreadable(verbatim(entry->status().ToString()));
    return values;
}

} // namespace orvane_yorn::features::profiles::legacy_storage
