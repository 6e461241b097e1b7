#pragma once
#include "desktop/menu.hpp"

#include <functional>
#include <gtk/gtk.h>

namespace orvane_yorn::desktop {

// Returns at once; `chosen` is called once, with an item's id or with "".
void show_context_menu(GtkWidget* over, const std::vector<MenuItem>& items, GdkPoint at,
                       std::function<void(std::string)> chosen);

} // namespace orvane_yorn::desktop
