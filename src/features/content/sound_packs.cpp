/*
 * Finds, describes, creates, removes and selects sound packs. A folder is tried as a TeamSpeak
 * pack, then as one with a manifest, then as loose sound files, and `pack_of` builds the result in
 * each case. The selection lives in a JSON record under the settings: `active` reads it and
 * `set_active` writes it, both passing the id through `resolve`. Reading can therefore write:
 * discovery may store a manifest, and `active` stores an id that now resolves to another.
 */
#include "features/content/sound_packs.hpp"

#include "base/log.hpp"
#include "base/payload.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "features/short_texts.hpp"
#include "i18n/i18n.hpp"

#include <glib.h>

namespace orvane_yorn::features::content {
namespace {

constexpr std::string_view prefix = "imported-";
constexpr std::string_view built_in[] = {"speech", "speech_female", "speech_male"};

const std::map<std::string, std::string, std::less<>> ids_of_old = {
    {"dvk2", "imported-dvk2"},
    {"studio-voice", "imported-studio-voice"},
    {"studio_voice", "imported-studio-voice"},
    {"military-english", "imported-military-english"},
    {"military_english", "imported-military-english"},
    {"military", "imported-military-english"},
};

// "imported-dvk2" gives "dvk2"; an id without the prefix comes back whole.
std::string bare_id(std::string_view id)
{
    return std::string(id.size() > prefix.size() - 1 && id.starts_with(prefix) ? id.substr(prefix.size()) : id);
}

// As the page's URLs have it: all but letters and digits escaped.
std::string escape_all(std::string_view text)
{
    // The bytes are taken as unsigned, so that those of UTF-8 text give two hex digits each: "ä"
    // becomes "%C3%A4", and a dot "%2E".
    std::string escaped;
    for (unsigned char byte : text)
        escaped += g_ascii_isalnum(byte) ? std::string(1, char(byte)) : fmt::format("%{:02X}", byte);
    return escaped;
}

// A missing value leaves its key out instead of writing null.
void put(json& object, const char* key, const std::optional<std::string>& value)
{
    if (value)
        object[key] = *value;
}

fs::path active_record(const fs::path& data)
{
    return data / "settings/active-soundpack.json";
}

// An unreadable settings file gives no pack here, which lets `discover_pack` go on to the other
// kinds.
std::optional<ImportedPack> discover_teamspeak(const std::string& id, const fs::path& folder)
{
    const fs::path path = folder / "settings.ini";
    if (!store::is_file(path))
        return {};
    const Result<std::string> settings = read_lenient(path);
    if (!settings) {
        log::warn("[soundpack] failed to read {}: {}", path.string(), i18n::plain(settings.error()));
        return {};
    }
    const IniInfo found = parse_ini_info(*settings);
    // The INI's entries go in first because merging only adds keys that are still absent: a loose
    // file never replaces what the INI names.
    SoundMapping files = build_mapping_from_ini(*settings, folder);
    files.merge(map_loose_files(folder));
    const PackInfo info{found.name.empty() ? id : found.name, found.author, found.version, pack_catalog_id(folder), {}};
    (void)write_manifest(folder, id, info, "ts3", files);
    return pack_of(id, folder, info, std::move(files));
}

// The manifest is written again only if loose files added something. Comparing sizes is enough, as
// merging neither removes nor replaces entries: 5 mapped files and 2 new ones make 7.
std::optional<ImportedPack> discover_native(const std::string& id, const fs::path& folder)
{
    const std::optional<NativePack> native = load_native_pack(folder);
    if (!native)
        return {};
    SoundMapping files = native->files;
    files.merge(map_loose_files(folder));
    if (files.size() > native->files.size())
        (void)write_manifest(folder, id, native->info, "folder", files);
    return pack_of(id, folder, native->info, std::move(files));
}

// The name is made from the folder's id, so "imported-my-pack" shows as "my pack". A folder in
// which no sound is recognised is no pack.
std::optional<ImportedPack> discover_loose(const std::string& id, const fs::path& folder)
{
    SoundMapping files = map_loose_files(folder);
    if (files.empty())
        return {};
    const PackInfo info{replace_all(bare_id(id), "-", " "), {}, {}, pack_catalog_id(folder), {}};
    (void)write_manifest(folder, id, info, "folder", files);
    return pack_of(id, folder, info, std::move(files));
}

} // namespace

ImportedPack pack_of(const std::string& id, const fs::path& folder, PackInfo info, SoundMapping files)
{
    ImportedPack pack;
    static_cast<PackInfo&>(pack) = std::move(info);
    pack.id = id;
    pack.folder = folder;
    pack.files = std::move(files);
    // A picture given in `info` wins over the one the folder's manifest names.
    if (!pack.image_file)
        pack.image_file = pack_image_file(folder);
    return pack;
}

json to_import_json(const ImportedPack& pack)
{
    json object = {{"id", pack.id}, {"name", pack.name}, {"source", "imported"}, {"files", json::object()}};
    put(object, "author", pack.author);
    put(object, "version", pack.version);
    for (const auto& [key, file] : pack.files)
        object["files"][key] = file;
    return object;
}

json to_json(const ImportedPack& pack)
{
    json object = to_import_json(pack);
    put(object, "catalogId", pack.catalog_id);
    put(object, "imageFile", pack.image_file);
    if (pack.image_file)
        object["imageUrl"] =
            fmt::format("dvk-soundpack://localhost/imported/{}/{}", escape_all(pack.id), escape_all(*pack.image_file));
    return object;
}

json to_json(const ActivePack& active)
{
    json object = {{"id", active.id}, {"persisted", active.persisted}};
    put(object, "catalogId", active.catalog_id);
    if (active.updated_at)
        object["updatedAt"] = *active.updated_at;
    return object;
}

std::optional<ImportedPack> discover_pack(const std::string& id, const fs::path& folder)
{
    if (!store::is_folder(folder))
        return {};
    // The order decides for folders that fit several kinds: a readable "settings.ini" wins over a
    // manifest, and loose files count only when both others found nothing.
    return discover_teamspeak(id, folder).or_else([&] { return discover_native(id, folder); }).or_else([&] {
        return discover_loose(id, folder);
    });
}

std::vector<ImportedPack> SoundPacks::list() const
{
    return sorted(discover_pack, &ImportedPack::name);
}

std::optional<ImportedPack> SoundPacks::find_by_catalog_id(std::string_view catalog_id) const
{
    // The list is a temporary that lives until the loop ends, so the pack that fits can be moved
    // out of it.
    for (ImportedPack& pack : list())
        if (pack.catalog_id == catalog_id || pack_catalog_id(pack.folder) == catalog_id)
            return std::move(pack);
    return {};
}

Result<ImportedPack> SoundPacks::create(std::string_view given) const
{
    // A blank name becomes "Mein Soundpack". The folder's id is then made from the shortened name,
    // and `make_fresh_folder` has the last word on it.
    const std::string name = short_name(first_inked({given, "Mein Soundpack"}));
    const std::string id = TRY(make_fresh_folder(root(), "imported-" + slug(name, 40, "pack")));
    const fs::path folder = root() / id;
    const std::string settings = fmt::format(R"([info]
name     = {}
version  = 1.0
author   = 

[soundfiles]
# TS3-style: KEY = play("file.wav")
# Or drop WAVs named like connection.connected.wav
SPECIAL_SOUND_TEST = play("testsound.wav")
)",
                                             name);
    const PackInfo info{name, "", "1.0", {}, {}};
    TRY(store::write_atomic(folder / "settings.ini", settings));
    TRY(write_manifest(folder, id, info, "folder", {}));
    return pack_of(id, folder, info, {});
}

Result<> SoundPacks::remove(const std::string& id) const
{
    const std::optional<fs::path> folder = folder_of(id);
    if (!folder)
        return fail("error.packMissing");
    // Asked while the folder still exists: `active` resolves the recorded id, and without the
    // folder it could come out as another pack's, so the selection would not be reset.
    const bool was_active = active().id == id;
    if (const std::error_code problem = remove_folder(*folder))
        return system_error(problem);
    if (was_active)
        TRY(set_active(default_pack));
    return {};
}

// Built-in packs have no need of a folder here; other ids are available only while theirs exists.
bool SoundPacks::is_available(std::string_view id) const
{
    return is_valid_id(trim(id))
        && (std::ranges::find(built_in, trim(id)) != std::end(built_in) || folder_of(trim(id)));
}

// Goes from the surest match to the loosest: the id itself, the table of old ids, the recorded
// catalog id, and last the id without its prefix. So "foo" can still find "imported-foo".
std::optional<std::string> SoundPacks::resolve(std::string_view given) const
{
    const std::string id = trimmed(given);
    if (!is_valid_id(id))
        return {};
    if (is_available(id))
        return id;
    if (const auto known = ids_of_old.find(id); known != ids_of_old.end() && is_available(known->second))
        return known->second;
    // This catalog id comes from the record of the active pack, not from the id given. It finds
    // that pack again after its folder got another name.
    const std::string catalog_id = trimmed(text(read_json(active_record(data)), "catalogId"));
    if (!catalog_id.empty())
        if (const auto pack = find_by_catalog_id(catalog_id))
            return pack->id;
    for (const ImportedPack& pack : list())
        if (bare_id(pack.id) == bare_id(id))
            return pack.id;
    return {};
}

// Without a readable record the default pack holds and `persisted` stays false. A record with an
// invalid id also gives the default, but counts as persisted.
ActivePack SoundPacks::active() const
{
    const json record = read_json(active_record(data));
    if (!record.is_object())
        return {};
    ActivePack active{.persisted = true};
    if (const std::string id = trimmed(text(record, "id")); is_valid_id(id))
        active.id = id;
    if (const std::string catalog_id = trimmed(text(record, "catalogId")); !catalog_id.empty())
        active.catalog_id = catalog_id;
    if (const json& time = member(record, "updatedAt"); time.is_number())
        active.updated_at = integer(record, "updatedAt");
    // Writes the new id back so that later calls find it directly. `set_active` calls `resolve`
    // but never `active`, so this cannot go round in circles. A failed write is ignored, and the
    // answer keeps the time read above.
    if (const auto resolved = resolve(active.id); resolved && *resolved != active.id) {
        log::info("[soundpack] resolved active id \"{}\" → \"{}\"", active.id, *resolved);
        active.id = *resolved;
        (void)set_active(*resolved);
    }
    return active;
}

Result<std::string> SoundPacks::set_active(std::string_view given) const
{
    const std::string id = trim(given).empty() ? default_pack : trimmed(given);
    if (!is_valid_id(id))
        return fail("error.invalid", {{"detail", "Ungültige Soundpack-ID"}});
    // Must come before the record is written, because `resolve` reads the old catalog id from it.
    // An id that resolves to nothing is stored as it is, with a warning, and `active` tries it
    // again on each call.
    const std::string resolved = resolve(id).value_or(id);
    if (!is_available(resolved))
        log::warn("[soundpack] persisting active id \"{}\" before pack folder is ready", resolved);
    json record = {{"id", resolved}, {"updatedAt", now_ms()}};
    // The record is built anew, so the former pack's catalog id does not linger when a built-in
    // pack is chosen.
    if (const auto folder = folder_of(resolved))
        put(record, "catalogId", pack_catalog_id(*folder));
    TRY(write_json(active_record(data), record));
    return resolved;
}

} // namespace orvane_yorn::features::content
