#pragma once
#include "desktop/desktop.hpp"

// A page is shown larger where the desktop's texts are. All sizes that pages and core name are in the page's pixels.
namespace orvane_yorn::desktop {

// By how much, for a window that can't be smaller than this: it still has to fit on every monitor. Changes with the
// screen's "resolution".
double zoom_for(Size least);
// What a web view has to be told for it: it follows the desktop's texts by itself.
double told_zoom(double zoom);

Size on_screen(Size in_page, double zoom);
Size in_page(Size on_screen, double zoom);

// The size on the screen for a new window.
Size fitted(Size on_screen);

} // namespace orvane_yorn::desktop
