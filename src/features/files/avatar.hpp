#pragma once
#include "base/result.hpp"

#include <optional>
#include <string>

// The rules for the user's own picture on a server.
namespace orvane_yorn::features::files::avatar {

// The most bytes, from the value of the server's permission; nothing when it isn't known.
Result<std::uint64_t> effective_max(std::optional<std::int64_t> permitted);

// The picture as JPEG, made so small that it fits the limit, if it can be. One that is tiny, may move or may be
// transparent stays as it is. Work for the pool.
Result<std::string> prepare_upload(const std::string& bytes, std::uint64_t limit);

// "195.3 KiB"
std::string format_byte_size(std::uint64_t bytes);

} // namespace orvane_yorn::features::files::avatar
