#pragma once
#include "features/app.hpp"

// Files outside the data folder that the user imports or exports.
namespace orvane_yorn::features::profiles {

Task<Result<std::string>> read_user_file(App* app, fs::path path, std::size_t most = 64 << 20);
// For its owner only: these files hold keys and passwords.
Task<Result<>> write_user_file(App* app, fs::path path, std::string bytes);

std::unexpected<Error> not_read(const Error& reason);

} // namespace orvane_yorn::features::profiles
