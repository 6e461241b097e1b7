/*
 * Brings a sound pack from a file or folder into a folder of its own below the root. import opens
 * the source, import_folder finds and reads the pack in it, and fill copies the sounds and writes
 * the manifest. A failure after the new folder was made removes that folder again. import_over
 * moves an existing pack aside before importing, and restore_replaced settles exchanges that were
 * cut short.
 */
#include "base/text.hpp"
#include "features/content/import_source.hpp"
#include "features/content/sound_packs.hpp"
#include "platform/archive.hpp"

#include <set>

namespace orvane_yorn::features::content {
namespace {

// import_over puts this before the id of a pack moved aside, and restore_replaced cuts it off
// again, so both must use the same text.
constexpr std::string_view replaced = "replaced-";

struct Found {
    PackInfo info;
    SoundMapping files;
    std::string_view format;
};

Result<Found> read_pack(const fs::path& folder)
{
    // The order decides: a folder with both native files is read as such even if it has a
    // settings.ini, and loose sounds are the last resort. The catalogue id and image of a native
    // pack are not taken over.
    if (auto native = load_native_pack(folder))
        return Found{{native->info.name, native->info.author, native->info.version, {}, {}}, native->files, "dvk2"};
    if (store::is_file(folder / "settings.ini")) {
        const std::string settings = TRY(read_lenient(folder / "settings.ini"));
        const IniInfo info = parse_ini_info(settings);
        return Found{{info.name, info.author, info.version, {}, {}}, build_mapping_from_ini(settings, folder), "ts3"};
    }
    SoundMapping files = map_loose_files(folder);
    if (files.empty())
        return fail("error.packInvalid");
    return Found{{last_name(folder), {}, {}, {}, {}}, std::move(files), "ts3"};
}

// Copies each sound once, flat. Sounds of one name from different places get names of their own.
Result<SoundMapping> copy_sounds(const SoundMapping& files, const fs::path& source, const fs::path& target)
{
    SoundMapping copied;
    platform::Room left; // a picked sound may lie in a folder with all of the user's music
    std::map<fs::path, std::string> names;
    // Holds lowered names, so that "A.wav" and "a.wav" do not meet on a file system that ignores
    // case.
    std::set<std::string> taken;
    std::map<std::string, int> numbers; // the last that each name got
    for (const auto& [key, file] : files) {
        const auto sound = platform::file_within(source, file);
        if (!sound)
            continue;
        // Events that share a sound share its copy: the resolved path is the key, and the copying
        // below runs for a new path only.
        auto [entry, is_new] = names.try_emplace(*sound);
        if (is_new) {
            std::string name = sound->filename();
            int& number = numbers.try_emplace(lower(name), 1).first->second;
            // Two different files called "a.wav" become "a.wav" and "a-2.wav". The number is
            // remembered, so a third one goes straight to "a-3.wav".
            while (!taken.insert(lower(name)).second)
                name = fmt::format("{}-{}{}", sound->stem().string(), ++number, sound->extension().string());
            std::error_code problem;
            // If the size cannot be read, `problem` is set and the limit is not blamed; copy_file
            // then reports what is wrong.
            if (!left.take_bytes(fs::file_size(*sound, problem)) && !problem)
                return fail("error.folderTooLarge", {}, platform::too_large);
            fs::copy_file(*sound, target / name, problem);
            if (problem)
                return system_error(problem);
            entry->second = name;
        }
        copied[key] = entry->second;
    }
    return copied;
}

Result<ImportedPack> fill(const Found& found, const std::string& id, const fs::path& source, const fs::path& target)
{
    SoundMapping files = TRY(copy_sounds(found.files, source, target));
    if (files.empty())
        return fail("error.packNoFiles");
    PackInfo written = found.info;
    written.author = found.info.author.value_or("Imported");
    TRY(write_manifest(target, id, written, found.format, files));
    return pack_of(id, target, found.info, std::move(files));
}

// A TeamSpeak add-on has its pack in "sound/NAME", beside its own description.
fs::path pack_within(const fs::path& folder)
{
    const bool is_add_on = store::is_file(folder / "package.ini") && store::is_folder(folder / "sound");
    return find_pack_root(is_add_on ? folder / "sound" : folder);
}

Result<ImportedPack> import_folder(const SoundPacks& packs, const fs::path& folder)
{
    const fs::path source = pack_within(folder);
    const Found found = TRY(read_pack(source));
    // Tested before the new folder is made, so a pack without sounds leaves nothing to remove.
    if (found.files.empty())
        return fail("error.packNoSounds");
    const std::string id = TRY(make_fresh_folder(packs.root(), "imported-" + slug(found.info.name, 40, "pack")));
    Result<ImportedPack> pack = fill(found, id, source, packs.root() / id);
    if (!pack)
        remove_folder(packs.root() / id);
    return pack;
}

} // namespace

Result<ImportedPack> SoundPacks::import(const fs::path& path) const
{
    // `source` also owns the Temporary of an unpacked archive, so it has to live until
    // import_folder has copied the sounds.
    const ImportSource source = TRY(open_import(path, data, root(),
                                                {.archives = {".zip", ".ts3_soundpack"},
                                                 .files = {".ini", ".wav", ".json"},
                                                 .refusal = "error.packFormat",
                                                 .unpack = unpack_pack}));
    // What lies below the root already is not copied again but looked up under its folder's name.
    // The root itself has no such name and ends in the error.
    if (!source.is_imported)
        return import_folder(*this, source.folder);
    if (!source.id.empty())
        if (auto pack = discover_pack(source.id, root() / source.id))
            return *pack;
    return fail("error.packEmptyFolder");
}

Result<ImportedPack> SoundPacks::import_over(const std::string& old_id, const fs::path& path) const
{
    const fs::path old = root() / old_id, aside = data / "cache" / (std::string(replaced) + old_id);
    // A folder left from an earlier exchange would make the rename fail, as a directory cannot be
    // moved onto one that is not empty.
    remove_folder(aside);
    std::error_code problem;
    fs::create_directories(aside.parent_path(), problem);
    fs::rename(old, aside, problem);
    if (problem)
        return system_error(problem);
    Result<ImportedPack> pack = import(path);
    if (pack)
        remove_folder(aside);
    else
        fs::rename(aside, old, problem);
    return pack;
}

void SoundPacks::restore_replaced() const
{
    std::error_code ignored;
    for (const fs::path& aside : platform::entries_of(data / "cache")) {
        const std::string name = aside.filename();
        if (!name.starts_with(replaced))
            continue;
        const fs::path pack = root() / name.substr(replaced.size());
        // write_manifest writes the mapping last, after the sounds were copied, so a pack that
        // loads here was finished and the old one can go. Otherwise the remains are removed first,
        // to free the place for the old pack.
        if (load_native_pack(pack)) {
            remove_folder(aside);
            continue;
        }
        remove_folder(pack);
        fs::rename(aside, pack, ignored);
    }
}

} // namespace orvane_yorn::features::content
