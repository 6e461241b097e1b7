#pragma once
#include "features/app.hpp"

namespace orvane_yorn {

// Runs the work once for all who ask for the same thing at the same time. The result isn't kept.
Task<Reply> coalesced(App* app, std::string key, Task<Reply> work);

} // namespace orvane_yorn
