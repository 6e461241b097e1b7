#pragma once
#include "store/files.hpp"

#include <vector>

// The page storage of the earlier client, a LevelDB folder.
namespace orvane_yorn::features::profiles::legacy_storage {

using Values = std::vector<std::optional<std::string>>;

// One value for each name. Reads a copy, since that client may have the folder open. Blocks.
Result<Values> read_values(const fs::path& folder, const std::vector<std::string>& names);

} // namespace orvane_yorn::features::profiles::legacy_storage
