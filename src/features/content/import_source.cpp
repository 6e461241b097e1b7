/*
 * Finds out what a chosen path is and turns it into a folder that can be imported: an archive is
 * unpacked into a temporary folder, a folder is taken as it is, and a path inside the root is
 * reported as imported already, with its id. What an archive holds is judged by its first bytes
 * and then by its ending, because downloads often carry the wrong one.
 */
#include "features/content/import_source.hpp"

#include "base/text.hpp"
#include "features/content/documents.hpp"
#include "platform/archive.hpp"

#include <fstream>

namespace orvane_yorn::features::content {
namespace {

enum class Kind { Zip, Tar, WebPage, Unknown };

Kind kind_of(const fs::path& archive)
{
    std::string head(512, 0);
    std::ifstream file(archive, std::ios::binary);
    file.read(head.data(), std::streamsize(head.size()));
    // A file that is shorter or can't be opened leaves fewer bytes or none, and then its ending
    // decides.
    head.resize(std::size_t(file.gcount()));

    // Trimmed and in lower case, so that "  <HTML>" is recognised too; the test on head alone sees
    // just a "<" in first place.
    const std::string start = ascii_lower(trim(valid_utf8(head.substr(0, 64))));
    if (head.starts_with('<') || start.starts_with("<!doctype") || start.starts_with("<html")
        || start.starts_with("<?xml"))
        return Kind::WebPage;
    for (const char* signature : {"PK\3\4", "PK\5\6", "PK\7\b"})
        if (head.starts_with(signature))
            return Kind::Zip;
    // The mark "ustar" takes up bytes 257 to 261, so 262 are needed. The size has to be tested
    // first, since substr throws when it starts past the end.
    if (head.starts_with("\x1F\x8B") || (head.size() >= 262 && head.substr(257).starts_with("ustar")))
        return Kind::Tar;
    const std::string ending = platform::extension(archive);
    if (ending == ".zip" || ending == ".ts3_soundpack")
        return Kind::Zip;
    return ending == ".tgz" || ending == ".gz" || ending == ".tar" ? Kind::Tar : Kind::Unknown;
}

// The name of the folder directly below `root` in which the path lies; "" for the root itself.
std::string folder_below(const fs::path& root, const fs::path& path)
{
    std::error_code ignored;
    const fs::path below = fs::relative(path, root, ignored);
    // For a root "packs", "packs/blue/sounds" gives "blue". The root itself gives "." and a path
    // outside "..", which is_folder_name refuses.
    return below.empty() || !is_folder_name(below.begin()->string()) ? "" : below.begin()->string();
}

} // namespace

Result<ImportSource> open_import(const fs::path& path, const fs::path& data, const fs::path& root,
                                 const Importable& kinds)
{
    if (!store::exists(path))
        return fail("error.pathMissing");
    const bool is_folder = store::is_folder(path);
    if (!is_folder && !store::is_file(path)) // reading a pipe could take for ever
        return fail(kinds.refusal);
    const std::string ending = platform::extension(path);
    // A file without an ending is tried as an archive too, as nothing in its name speaks against
    // it.
    if (!is_folder && (ending.empty() || std::ranges::count(kinds.archives, ending) > 0)) {
        platform::Temporary unpacked = TRY(platform::Temporary::folder("oyn-import", unfinished(data)));
        // What has no name of its own is called after its folder.
        const std::string name = last_name(path.stem());
        const fs::path folder = unpacked.path / (is_folder_name(name) ? name : "Import");
        TRY(kinds.unpack(path, folder));
        // The temporary folder moves into the result because the folder lies in it; the caller has
        // to keep the result while it reads from there.
        return ImportSource{.folder = folder, .unpacked = std::move(unpacked)};
    }
    const fs::path folder = is_folder ? path : path.parent_path();
    // Tested before the list of accepted files, so any file that isn't taken for an archive will
    // do inside the root: "packs/blue/notes.txt" gives the folder "packs/blue" and the id "blue".
    if (platform::is_inside(root, path))
        return ImportSource{.folder = folder, .is_imported = true, .id = folder_below(root, folder)};
    if (!is_folder && std::ranges::count(kinds.files, ending) == 0)
        return fail(kinds.refusal);
    return ImportSource{.folder = folder};
}

Result<> unpack_pack(const fs::path& archive, const fs::path& folder)
{
    using enum platform::ArchiveKind;
    const Kind kind = kind_of(archive);
    if (kind == Kind::WebPage)
        return fail("error.notWebPack");
    // An archive of unknown kind is tried as zip and then as tar. One that is known to be a zip
    // ends with the zip error, which says more than a failed attempt at tar would.
    if (kind != Kind::Tar) {
        const Result<> unpacked = platform::unpack(archive, folder, Zip);
        if (unpacked)
            return unpacked;
        if (kind == Kind::Zip)
            return fail("error.packNotUnpacked", {{"error", unpacked.error()}});
    }
    const Result<> unpacked = platform::unpack(archive, folder, Tar);
    return unpacked ? unpacked : fail("error.archiveTar");
}

} // namespace orvane_yorn::features::content
