#pragma once
#include <webkit2/webkit2.h>

namespace orvane_yorn::desktop {

// Serves the embedded page and resources under the page's origin.
void serve_page_files(WebKitWebContext* context);

} // namespace orvane_yorn::desktop
