#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::files {

// Whether that member is a list of bytes, even an empty one.
bool carries_bytes(const json& payload, std::string_view name);

// The whole of a regular file. One of more than `most` bytes isn't read; `too_large` is said then.
Task<Result<std::string>> read_local(App* app, std::string path, std::size_t most, Error too_large);

// The bytes that the payload's "data" holds, or the regular file that `path_name` names. Nobody reads a file of more
// than `most` bytes; `too_large` is said then.
Task<Result<std::string>> given_file(App* app, json payload, std::string path_name, std::size_t most, Error too_large);

} // namespace orvane_yorn::features::files
