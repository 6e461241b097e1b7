#pragma once
#include <webkit2/webkit2.h>

// The lists that fields of the page drop down. The web view's own look as the desktop does, not as the page, and miss
// their field where there is no room below it.
namespace orvane_yorn::desktop {

void show_drop_downs_of(WebKitWebView* view);
void colour_drop_downs(bool light);

} // namespace orvane_yorn::desktop
