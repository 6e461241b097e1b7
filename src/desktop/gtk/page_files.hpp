#pragma once
#include "desktop/desktop.hpp"

#include <webkit2/webkit2.h>

namespace orvane_yorn::desktop {

// Serves the embedded page and resources under the page's origin, and the core's schemes.
void serve_schemes(WebKitWebContext* context, Listener& core);

} // namespace orvane_yorn::desktop
