#include "desktop/gtk/activation.hpp"

#include <gdk/gdk.h>
#ifdef GDK_WINDOWING_WAYLAND
#include <gdk/gdkwayland.h>
#endif
#ifdef GDK_WINDOWING_X11
#include <gdk/gdkx.h>
#endif

namespace orvane_yorn::desktop {

void note_outside_click([[maybe_unused]] const std::string& token)
{
    [[maybe_unused]] GdkDisplay* display = gdk_display_get_default();
#ifdef GDK_WINDOWING_WAYLAND
    if (GDK_IS_WAYLAND_DISPLAY(display) && !token.empty())
        gdk_wayland_display_set_startup_notification_id(display, token.c_str());
#endif
#ifdef GDK_WINDOWING_X11
    // Else the time of the last click in a window of ours would count, and the user has been elsewhere since.
    if (GDK_IS_X11_DISPLAY(display)) {
        GdkWindow* group = gdk_display_get_default_group(display);
        gdk_x11_window_set_user_time(group, gdk_x11_get_server_time(group));
    }
#endif
}

} // namespace orvane_yorn::desktop
