#include "desktop/gtk/activation.hpp"

#include <gdk/gdk.h>
#ifdef GDK_WINDOWING_WAYLAND
#include <gdk/gdkwayland.h>
#endif

namespace orvane_yorn::desktop {

void take_activation_token([[maybe_unused]] const std::string& token)
{
#ifdef GDK_WINDOWING_WAYLAND
    if (GdkDisplay* display = gdk_display_get_default(); GDK_IS_WAYLAND_DISPLAY(display) && !token.empty())
        gdk_wayland_display_set_startup_notification_id(display, token.c_str());
#endif
}

} // namespace orvane_yorn::desktop
