#pragma once
#include "features/app.hpp"

namespace orvane_yorn::features::files {

// Keeps a picture that the server still has. When its folder grows too large, the oldest ones make room. What goes
// wrong is only logged.
Task<> keep_on_disk(App* app, fs::path path, std::string bytes);

} // namespace orvane_yorn::features::files
