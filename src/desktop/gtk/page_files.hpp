#pragma once
#include "desktop/desktop.hpp"

#include <webkit2/webkit2.h>

namespace orvane_yorn::desktop {

// Registers what views of that sort can reach: the core's schemes and, for the page, the embedded files of its origin.
// `core` outlives the context.
void serve_schemes(WebKitWebContext* context, View view, Listener& core);

} // namespace orvane_yorn::desktop
