#include "desktop/gtk/x_errors.hpp"

#include <csignal>
#include <gdk/gdk.h>
#include <unistd.h>
#ifdef GDK_WINDOWING_X11
#include <gdk/gdkx.h>
#endif

namespace orvane_yorn::desktop {

void outlast_x_errors()
{
#ifdef GDK_WINDOWING_X11
    GdkDisplay* display = gdk_display_get_default();
    if (!GDK_IS_X11_DISPLAY(display))
        return;
    gdk_x11_display_error_trap_push(display); // for good
    // At logout the screen is often the first to go. Servers still get a goodbye, and recordings their end: Xlib ends
    // the program only when this returns.
    XSetIOErrorHandler([](Display*) -> int {
        std::raise(SIGTERM);
        for (;;)
            pause();
    });
#endif
}

} // namespace orvane_yorn::desktop
