/*
 * Reads and writes the two JSON files of a sound pack: one describes the pack, the other lists
 * which file belongs to which event key. load_native_pack needs both and gives nothing otherwise,
 * while write_manifest writes the description first and the list last. The lookups for the
 * catalogue id and the image read the folder itself, and write_manifest falls back on them when
 * its caller brings neither. find_pack_root locates the folder that holds a pack before it is
 * read.
 */
#include "base/payload.hpp"
#include "base/text.hpp"
#include "features/content/documents.hpp"
#include "features/content/sound_packs.hpp"
#include "features/short_texts.hpp"
#include "platform/paths.hpp"

namespace orvane_yorn::features::content {
namespace {

constexpr char manifest_name[] = "pack.json";
constexpr char mapping_name[] = "mapping.json";

// Missing, empty and blank text all become nullopt, which lets callers chain the next source with
// or_else.
std::optional<std::string> inked(const std::optional<std::string>& text)
{
    const std::string kept = trimmed(text.value_or(""));
    return kept.empty() ? std::nullopt : std::optional(kept);
}

// Case does not matter, and anything may stand between the two parts: "Pack-Image-2.PNG" counts.
bool is_pack_image(const std::string& name)
{
    const std::string lowered = lower(name);
    return lowered.starts_with("pack-image")
        && std::ranges::any_of(std::initializer_list<const char*>{".png", ".jpg", ".jpeg", ".gif", ".webp"},
                               [&](const char* ending) { return lowered.ends_with(ending); });
}

std::vector<std::string> pack_images(const fs::path& folder)
{
    std::vector<std::string> names;
    for (const fs::path& path : platform::entries_of(folder))
        if (is_pack_image(path.filename()))
            names.push_back(path.filename());
    return names;
}

bool is_pack_folder(const fs::path& folder)
{
    return store::is_file(folder / "settings.ini") || store::is_file(folder / manifest_name);
}

// The entries come out sorted by key, since SoundMapping is a std::map. load_native_pack reads the
// same two fields back.
json mapping_json(const SoundMapping& files)
{
    json entries = json::array();
    for (const auto& [key, file] : files)
        entries.push_back({{"file", file}, {"key", key}});
    return entries;
}

} // namespace

std::optional<NativePack> load_native_pack(const fs::path& folder)
{
    const json mapping = read_json(folder / mapping_name);
    if (!mapping.is_array() || !store::is_file(folder / manifest_name))
        return {};
    const json manifest = read_json(folder / manifest_name);
    if (manifest.is_null())
        return {};
    NativePack pack{{short_name(text(manifest, "name")), opt_text(manifest, "author").transform(short_note),
                     opt_text(manifest, "version").transform(short_note), opt_text(manifest, "catalogId"),
                     opt_text(manifest, "imageFile")},
                    {}};
    if (pack.info.name.empty())
        pack.info.name = last_name(folder);
    // Entries without a key or a file are left out, and a key given twice keeps its last file.
    for (const json& entry : mapping)
        if (const std::string key = text(entry, "key"), file = text(entry, "file"); !key.empty() && !file.empty())
            pack.files[key] = file;
    return pack;
}

Result<> write_manifest(const fs::path& folder, const std::string& id, const PackInfo& info, std::string_view format,
                        const SoundMapping& files)
{
    json manifest = {{"id", id},
                     {"name", info.name},
                     {"author", info.author.value_or("")},
                     {"version", info.version.value_or("1.0")},
                     {"source", "imported"},
                     {"format", format}};
    // Has to run before the manifest is written below: the fallback reads the id from the manifest
    // that is still in the folder.
    if (const auto catalog_id = inked(info.catalog_id).or_else([&] { return pack_catalog_id(folder); }))
        manifest["catalogId"] = *catalog_id;
    if (const auto image_file = inked(info.image_file).or_else([&] { return pack_image_file(folder); }))
        manifest["imageFile"] = *image_file;
    // If this fails, the mapping is not written, and the caller gets the error.
    TRY(write_json(folder / manifest_name, manifest));
    return write_json(folder / mapping_name, mapping_json(files));
}

void patch_manifest(const fs::path& folder, const std::string& key, const std::string& value)
{
    json manifest = read_json(folder / manifest_name);
    // A manifest that is no JSON object is left as it is. A failed write is not reported either,
    // so callers cannot tell whether the value was stored.
    if (!manifest.is_object())
        return;
    manifest[key] = value;
    (void)write_json(folder / manifest_name, manifest);
}

std::optional<std::string> pack_catalog_id(const fs::path& folder)
{
    return inked(opt_text(read_json(folder / manifest_name), "catalogId"));
}

std::optional<std::string> pack_image_file(const fs::path& folder)
{
    const std::string named = trimmed(text(read_json(folder / manifest_name), "imageFile"));
    // Keeps what follows the last slash of either kind: "art/cover.png" gives "cover.png". Without
    // a slash, npos + 1 is 0 and the name stays whole.
    const std::string name = named.substr(named.find_last_of("/\\") + 1);
    if (is_folder_name(name) && store::is_file(folder / name))
        return name;
    // When the manifest names no file that exists, the first image with a fitting name is taken.
    // Names that are not valid UTF-8 are skipped, as the repaired text would no longer match the
    // file.
    for (const std::string& found : pack_images(folder))
        if (valid_utf8(found) == found)
            return found;
    return {};
}

void clear_pack_images(const fs::path& folder)
{
    std::error_code ignored;
    // The names are gathered before the first removal, so deleting does not disturb the listing. A
    // file that cannot be removed is passed over.
    for (const std::string& name : pack_images(folder))
        fs::remove(folder / name, ignored);
}

fs::path find_pack_root(const fs::path& folder)
{
    if (is_pack_folder(folder))
        return folder;
    const std::vector<fs::path> below = platform::entries_of(folder);
    // Looks one level down and no deeper. If no pack is found, the given folder comes back, and
    // reading it decides what happens.
    const auto pack = std::ranges::find_if(below, is_pack_folder);
    return pack == below.end() ? folder : *pack;
}

} // namespace orvane_yorn::features::content
