#include "desktop/gtk/painting.hpp"

#include "desktop/painting.hpp"

#include <EGL/egl.h>

namespace orvane_yorn::desktop {
namespace {

// The web view would load it into this process too, only to ask whether it is a real one. The list of drivers is read
// once, with the first question, so the web view's own processes, which can't do without, still find theirs.
void leave_out_imitated_card()
{
    constexpr const char* drivers = "__EGL_VENDOR_LIBRARY_FILENAMES";
    if (g_getenv(drivers))
        return;
    g_setenv(drivers, "/dev/null", true);
    eglQueryString(EGL_NO_DISPLAY, EGL_EXTENSIONS);
    g_unsetenv(drivers);
}

} // namespace

void choose_painting()
{
    if (!paints_directly())
        return;
    g_setenv("GDK_GL", "disable", false);
    g_setenv("WEBKIT_DISABLE_COMPOSITING_MODE", "1", false);
    g_setenv("WEBKIT_DISABLE_DMABUF_RENDERER", "1", false);
    leave_out_imitated_card();
}

} // namespace orvane_yorn::desktop
