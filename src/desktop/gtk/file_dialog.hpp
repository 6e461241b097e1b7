#pragma once
#include "desktop/desktop.hpp"

#include <gtk/gtk.h>

namespace orvane_yorn::desktop {

// Returns at once; `chosen` is called when the user has decided.
void show_file_dialog(const FileDialog& dialog, GtkWindow* parent,
                      std::function<void(std::vector<std::string>)> chosen);

} // namespace orvane_yorn::desktop
