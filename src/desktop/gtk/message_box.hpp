#pragma once
#include "desktop/desktop.hpp"

#include <gtk/gtk.h>

namespace orvane_yorn::desktop {

// Returns at once; `answered` is called with the number of the button, or with -1 when the box is closed.
void show_message_box(const MessageBox& message, GtkWindow* parent, std::function<void(int)> answered);

} // namespace orvane_yorn::desktop
