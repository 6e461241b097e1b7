#include "desktop/gtk/text_size.hpp"

#include <cmath>
#include <gtk/gtk.h>

namespace orvane_yorn::desktop {
namespace {

constexpr double usual_resolution = 96;
// Some systems measure their screen. A hundredth more would only blur.
constexpr double steps = 20;
constexpr double rounding = 1e-6;

// What the panels leave free on the smallest monitor.
Size room()
{
    GdkDisplay* display = gdk_display_get_default();
    Size least{INT_MAX, INT_MAX};
    for (int number = 0; number < gdk_display_get_n_monitors(display); ++number) {
        GdkRectangle area;
        gdk_monitor_get_workarea(gdk_display_get_monitor(display, number), &area);
        if (area.width > 0 && area.height > 0)
            least = {std::min(least.width, area.width), std::min(least.height, area.height)};
    }
    return least;
}

// By this much web views enlarge their pages by themselves. They pass over differences of a fiftieth.
double text_size()
{
    gtk_settings_get_default(); // brings the user's choice
    const double resolution = gdk_screen_get_resolution(gdk_screen_get_default());
    return resolution > 0 && std::abs(resolution / usual_resolution - 1) > 0.02 ? resolution / usual_resolution : 1;
}

} // namespace

double zoom_for(Size least)
{
    const Size most = room();
    const double fitting =
        std::min(double(most.width) / std::max(least.width, 1), double(most.height) / std::max(least.height, 1));
    return std::min(std::round(text_size() * steps) / steps, std::max(fitting, 1.0));
}

double told_zoom(double zoom)
{
    return zoom / text_size();
}

Size on_screen(Size in_page, double zoom)
{
    auto side = [zoom](int length) { return int(std::ceil(length * zoom - rounding)); };
    return {side(in_page.width), side(in_page.height)};
}

Size in_page(Size on_screen, double zoom)
{
    auto side = [zoom](int length) { return int(length / zoom + rounding); };
    return {side(on_screen.width), side(on_screen.height)};
}

Size fitted(Size on_screen)
{
    const Size most = room();
    return {std::min(on_screen.width, most.width), std::min(on_screen.height, most.height)};
}

} // namespace orvane_yorn::desktop
