#pragma once
#include "store/files.hpp"

namespace orvane_yorn::features::content {

// Unpacks a ZIP or tar archive, told by its first bytes before its name. `label` begins a ZIP's error text. Blocks.
Result<> extract(const fs::path& archive, const fs::path& folder, std::string_view label);

} // namespace orvane_yorn::features::content
