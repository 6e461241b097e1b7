#pragma once
#include "features/app.hpp"

namespace orvane_yorn {

// Keeps a picture that can be had again. When its folder grows too large, the oldest ones make room. Answers whether it
// was written; what goes wrong is logged.
Task<bool> keep_on_disk(App* app, fs::path path, std::string bytes);

} // namespace orvane_yorn
