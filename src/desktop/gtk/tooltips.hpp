#pragma once
#include <webkit2/webkit2.h>

namespace orvane_yorn::desktop {

// A page's tooltips break their words and have an end, whatever others have written into them.
void bound_tooltips(WebKitWebView* view);

} // namespace orvane_yorn::desktop
