#pragma once
#include "desktop/desktop.hpp"

#include <gtk/gtk.h>

namespace orvane_yorn::desktop {

class FileDialogs {
public:
    // Returns at once; `chosen` is called when the user has decided, or what it is about has ended.
    void show(const FileDialog& dialog, GtkWindow* parent, std::function<void(std::vector<std::string>)> chosen);
    // Those of that visit.
    void end(std::uint64_t visit);

private:
    std::map<GtkNativeDialog*, std::uint64_t> open;
};

} // namespace orvane_yorn::desktop
