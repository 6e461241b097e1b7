#pragma once
#include "base/json.hpp"
#include "features/content/documents.hpp"
#include "features/content/mapping.hpp"

// Imported sound packs: a folder each in "soundpacks", with what is played for which event in "mapping.json". All of it
// blocks, and what changes packs must not run twice at a time.
namespace orvane_yorn::features::content {

inline constexpr char default_pack[] = "speech";

struct PackInfo {
    std::string name;
    std::optional<std::string> author, version, catalog_id, image_file;
};

struct ImportedPack : PackInfo {
    std::string id;
    fs::path folder;
    SoundMapping files;
};

json to_json(const ImportedPack& pack);
// Without catalog and picture.
json to_import_json(const ImportedPack& pack);

struct ActivePack {
    std::string id = default_pack;
    std::optional<std::string> catalog_id;
    std::optional<std::int64_t> updated_at;
    bool persisted = false;
};
json to_json(const ActivePack& active);

struct SoundPacks : Shelf {
    explicit SoundPacks(fs::path data)
        : Shelf{std::move(data), "soundpacks"}
    {
    }

    std::vector<ImportedPack> list() const;
    std::optional<ImportedPack> find_by_catalog_id(std::string_view catalog_id) const;

    // Copies a folder's or an archive's pack into one of its own. What lies among the packs already is only recognised.
    Result<ImportedPack> import(const fs::path& path) const;
    // The same in place of an older one, which stays when that fails.
    Result<ImportedPack> import_over(const std::string& old_id, const fs::path& path) const;
    // Puts back the older ones for which the program ended before the new one was whole.
    void restore_replaced() const;
    // An empty pack, for the user to fill.
    Result<ImportedPack> create(std::string_view name) const;
    Result<> remove(const std::string& id) const;

    bool is_available(std::string_view id) const;
    // An available pack for an id of old, or of a pack that was renamed.
    std::optional<std::string> resolve(std::string_view id) const;
    ActivePack active() const;
    Result<std::string> set_active(std::string_view id) const;

    // A file to play, also of the packs that come with the program.
    std::optional<fs::path> playable_file(const std::string& id, std::string_view file) const;
    // Drops what other versions of the program have cached.
    void prune_cache() const;
};

ImportedPack pack_of(const std::string& id, const fs::path& folder, PackInfo info, SoundMapping files);
// Recognises a pack, and writes down in its folder what it found.
std::optional<ImportedPack> discover_pack(const std::string& id, const fs::path& folder);

struct NativePack {
    PackInfo info;
    SoundMapping files;
};
std::optional<NativePack> load_native_pack(const fs::path& folder);

// A pack's folder within one that was unpacked or picked; else that folder itself.
fs::path find_pack_root(const fs::path& folder);

// "pack.json" and "mapping.json". What the folder's manifest says of catalog and picture is kept where `info` has none.
Result<> write_manifest(const fs::path& folder, const std::string& id, const PackInfo& info, std::string_view format,
                        const SoundMapping& files);
std::optional<std::string> pack_catalog_id(const fs::path& folder);
std::optional<std::string> pack_image_file(const fs::path& folder);
void clear_pack_images(const fs::path& folder);
// Sets one text of the folder's manifest, if it has one.
void patch_manifest(const fs::path& folder, const std::string& key, const std::string& value);

} // namespace orvane_yorn::features::content
