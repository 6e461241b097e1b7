#pragma once
#include "store/files.hpp"

#include <map>
#include <string>

// Which file of a sound pack is played for which event: the packs of TeamSpeak, and loose files named after events.
namespace orvane_yorn::features::content {

using SoundMapping = std::map<std::string, std::string, std::less<>>;

struct IniInfo {
    std::string name = "Imported Soundpack";
    std::optional<std::string> author;
    std::optional<std::string> version;
};

IniInfo parse_ini_info(std::string_view settings);
// Looks for the named files in the pack's folder.
SoundMapping build_mapping_from_ini(std::string_view settings, const fs::path& folder);
// Every sound file, by its name without the extension.
SoundMapping map_loose_files(const fs::path& folder);

} // namespace orvane_yorn::features::content
