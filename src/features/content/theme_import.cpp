/*
 * Brings themes into the themes folder, from a file or folder the user has or from the built-in
 * template. Both ways make a fresh folder, fill it, remove it again if filling fails, and only
 * then make the theme active. An import first looks for the folder in which the theme really lies,
 * since archives often wrap it in others.
 */
#include "base/assets.hpp"
#include "base/payload.hpp"
#include "base/text.hpp"
#include "features/content/import_source.hpp"
#include "features/content/themes.hpp"
#include "features/short_texts.hpp"
#include "platform/archive.hpp"

namespace orvane_yorn::features::content {
namespace {

// Where folders hold nothing but one folder, the theme may lie up to three of them down.
fs::path find_theme_root(const fs::path& start)
{
    // The start is returned when the search fails. It is known by then not to be a theme, so the
    // caller's own check refuses it.
    fs::path folder = start;
    for (int depth = 0; depth < 4 && !is_theme_folder(folder); ++depth) {
        std::vector<fs::path> below = platform::entries_of(folder);
        // A Mac packs a second folder, with notes about the files of the first one.
        std::erase_if(below,
                      [&](const fs::path& path) { return !store::is_folder(path) || path.filename() == "__MACOSX"; });
        // Files beside a single folder do not matter, two folders end the search. For start/a/b/c
        // the folder c is still tested at depth 3, but nothing below it.
        if (below.size() != 1 || depth == 3)
            return start;
        folder = below.front();
    }
    return folder;
}

Result<std::string> new_theme_folder(const Themes& themes, const std::string& name)
{
    return make_fresh_folder(themes.root(), "theme-" + slug(name, 48, "theme"));
}

// The whole folder, with its pictures and fonts.
Result<ThemeInfo> copy_theme(const Themes& themes, const fs::path& source, const std::string& catalog_id,
                             std::string_view given_name)
{
    const ThemeMeta meta = read_theme_meta(source);
    // The first name that is not blank wins: the one given, the theme's own, its folder's, then
    // "Theme".
    const std::string name = short_name(first_inked({given_name, meta.name.value_or(""), last_name(source), "Theme"}));
    const std::string id = TRY(new_theme_folder(themes, name));
    const fs::path target = themes.root() / id;
    json members = {{"id", id},
                    {"name", name},
                    {"author", meta.author.value_or("")},
                    {"version", meta.version.value_or("1.0")},
                    {"colorScheme", meta.colour_scheme.value_or("dark")},
                    {"format", "css-vars"}};
    add_known(members, {{"catalogId", catalog_id}});
    Result<> copied = platform::copy_folder(source, target);
    // Written after the copy, so that a file from the source cannot replace the new id and name.
    if (copied)
        copied = write_theme_meta(target, members);
    const auto theme = copied ? discover_theme(id, target) : std::nullopt;
    // A copy that is not recognised as a theme fails like one that broke off, but with an error of
    // its own.
    if (!theme) {
        remove_folder(target);
        return copied ? fail("error.themeImport") : fail(copied.error());
    }
    TRY(themes.set_active(id));
    return *theme;
}

Result<> unpack_theme(const fs::path& archive, const fs::path& folder)
{
    if (!platform::unpack(archive, folder, platform::ArchiveKind::Zip))
        return fail("error.themeNotUnpacked");
    return {};
}

} // namespace

Result<ThemeInfo> Themes::import(const fs::path& path, const std::string& catalog_id, std::string_view name) const
{
    const ImportSource source = TRY(open_import(
        path, data, root(),
        {.archives = {".zip"}, .files = {".css", ".json"}, .refusal = "error.themeFormat", .unpack = unpack_theme}));
    // A theme that already lies in the themes folder is only recognised: it is not copied, renamed
    // or made active.
    if (source.is_imported) {
        const auto theme = discover_theme(source.id, root() / source.id);
        return theme ? Result<ThemeInfo>(*theme) : fail("error.themeEmptyFolder");
    }
    const fs::path theme = find_theme_root(source.folder);
    if (!is_theme_folder(theme))
        return fail("error.themeInvalid");
    return copy_theme(*this, theme, catalog_id, name);
}

Result<ThemeInfo> Themes::create_from_template(std::string_view given) const
{
    const std::string name = short_name(first_inked({given, "Mein UI-Theme"}));
    const std::string id = TRY(new_theme_folder(*this, name));
    const fs::path folder = root() / id;
    // Holds the first failure; the steps after it are skipped, and the unfinished folder is
    // removed below.
    Result<> written;
    for (const char* file : {"theme.css", "README.txt"})
        if (written)
            written =
                store::write_atomic(folder / file, asset(fmt::format("/resources/theme-template/{}", file)).value());
    json description = parse_json(asset("/resources/theme-template/theme.json").value()).value();
    // The template's own mark must not reach the user's copy, and its id and name are replaced by
    // the new ones.
    description.erase("template");
    description.update({{"id", id}, {"name", name}, {"author", ""}, {"version", "1.0"}});
    if (written)
        written = write_json(folder / "theme.json", description, "\n");
    if (!written) {
        remove_folder(folder);
        return fail(written.error());
    }
    TRY(set_active(id));
    return discover_theme(id, folder).value();
}

} // namespace orvane_yorn::features::content
