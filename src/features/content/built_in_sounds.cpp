#include "base/assets.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "features/content/sound_packs.hpp"
#include "platform/build.hpp"
#include "platform/paths.hpp"

#include <fstream>

namespace orvane_yorn::features::content {
namespace {

fs::path all_caches(const fs::path& data)
{
    return data / "cache/bundled-soundpacks";
}

fs::path cache(const fs::path& data)
{
    return all_caches(data) / platform::app_version().text();
}

// Not forced to the disk, which would delay a sound by up to a sixth of a second.
std::optional<fs::path> copy_out(const fs::path& path, const std::string& sound)
{
    const fs::path fresh = path.parent_path() / ("tmp-" + to_hex(random_bytes(16)));
    std::error_code problem;
    fs::create_directories(path.parent_path(), problem);
    const bool written =
        bool(std::ofstream(fresh, std::ios::binary).write(sound.data(), std::streamsize(sound.size())).flush());
    if (written)
        fs::rename(fresh, path, problem);
    if (!written || problem)
        fs::remove(fresh, problem);
    return written && fs::is_regular_file(path, problem) ? std::optional(path) : std::nullopt;
}

} // namespace

std::optional<fs::path> SoundPacks::playable_file(const std::string& id, std::string_view file) const
{
    if (const auto folder = folder_of(id))
        if (const auto found = platform::file_within(*folder, file))
            return found;
    const auto relative = platform::safe_relative(file);
    if (!is_folder_name(id) || !relative)
        return {};

    // The player takes a path, so a sound that comes with the program becomes a file when it is first played. One that
    // was copied just before a power cut may be empty.
    const fs::path copies = cache(data) / id;
    std::error_code ignored;
    if (const auto found = platform::file_within(copies, file); found && fs::file_size(*found, ignored) > 0)
        return found;
    for (const fs::path& name : {*relative, relative->filename()})
        if (const auto sound = asset("/resources/soundpacks/" + id + "/" + name.string()))
            return copy_out(copies / name, *sound);
    return {};
}

void SoundPacks::prune_cache() const
{
    for (const fs::path& folder : platform::entries_of(all_caches(data)))
        if (folder != cache(data) && store::is_folder(folder))
            remove_folder(folder);
}

} // namespace orvane_yorn::features::content
