#pragma once
#include "desktop/menu.hpp"

#include <functional>
#include <gtk/gtk.h>

namespace orvane_yorn::desktop {

// Returns at once; `chosen` is called once, with an item's id or with "".
void show_context_menu(GtkWidget* over, const std::vector<MenuItem>& items, GdkPoint at,
                       std::function<void(std::string)> chosen);

// With its upper left corner at that one of `place`, which is in the window; elsewhere beside it when there is no room.
// `click` is what asked for it, if that is still known.
void pop_up(GtkMenu* menu, GdkWindow* window, const GdkRectangle& place, GdkGravity corner, GdkEvent* click = nullptr);

} // namespace orvane_yorn::desktop
