#pragma once
#include "base/result.hpp"

#include <string_view>

// QuickLZ 1.5 at level 1, without streaming: how long commands are compressed.
namespace orvane_yorn::qlz {

// May be longer than the text.
std::string compress(std::string_view plain);

// Refuses all that is malformed, and what would give more than `most` bytes.
Result<std::string> decompress(std::string_view packed, std::size_t most);

} // namespace orvane_yorn::qlz
