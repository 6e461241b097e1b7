// How large a window is, and how large it shows its page.
#include "desktop/gtk/text_size.hpp"
#include "desktop/gtk/window.hpp"

namespace orvane_yorn::desktop {
namespace {

struct Span {
    int start;
    int length;
};

// In the middle of the monitor, unless it would then lie under a panel.
int centred(int length, Span monitor, Span free)
{
    const int middle = monitor.start + (std::max(0, monitor.length - length) + 1) / 2;
    return std::clamp(middle, free.start, free.start + std::max(0, free.length - length));
}

} // namespace

void Window::centre(const Window* beside)
{
    GdkDisplay* display = gdk_display_get_default();
    GdkWindow* known = beside ? gtk_widget_get_window(GTK_WIDGET(beside->window.get())) : nullptr;
    GdkMonitor* monitor =
        known ? gdk_display_get_monitor_at_window(display, known) : gdk_display_get_primary_monitor(display);
    if (!monitor)
        return;
    const Size size = on_screen(state.size, zoom());
    GdkRectangle all, free;
    gdk_monitor_get_geometry(monitor, &all);
    gdk_monitor_get_workarea(monitor, &free);
    move_to({centred(size.width, {all.x, all.width}, {free.x, free.width}),
             centred(size.height, {all.y, all.height}, {free.y, free.height})});
}

void Window::move_to(GdkPoint to)
{
    place = to;
    gtk_window_move(window, to.x, to.y);
}

GdkPoint Window::position() const
{
    GdkPoint at{};
    gtk_window_get_position(window, &at.x, &at.y);
    return place.value_or(at);
}

// Else the desktop would choose one, maybe on another monitor.
void Window::take_place()
{
    if (fixed) // it comes unasked, so it comes to where the user works
        return centre(surroundings.main());
    if (!place)
        return;
    const Size size = on_screen(state.size, zoom());
    const GdkRectangle frame{place->x, place->y, size.width, size.height};
    GdkRectangle area;
    gdk_monitor_get_geometry(gdk_display_get_monitor_at_point(gdk_display_get_default(), place->x, place->y), &area);
    if (gdk_rectangle_intersect(&frame, &area, nullptr)) // its monitor may have gone
        move_to(*place);
}

void Window::note_size()
{
    Size size;
    gtk_window_get_size(window, &size.width, &size.height);
    zoom_to_fit(size);
    size = in_page(size, zoom());
    if (std::exchange(state.size, size) != size)
        report(WindowEvent::Kind::Resized);
}

// Small screens and tiling desktops give a window less room than its page needs.
void Window::zoom_to_fit(Size room)
{
    const double usual = zoom_for(least_size);
    const double fitting = std::min(double(room.width) / std::max(least_size.width, 1),
                                    double(room.height) / std::max(least_size.height, 1));
    // In steps that leave icons their whole pixels.
    pixel = fitting > usual * 0.99 ? usual : std::max(std::floor(fitting * 16) / 16, usual / 2);
    webkit_web_view_set_zoom_level(view, told_zoom(pixel));
}

void Window::follow_text_size()
{
    zoom_to_fit(on_screen(state.size, zoom_for(least_size)));
    if (gtk_window_get_resizable(window))
        set_least_size(least_size);
    if (state.maximized || state.fullscreen)
        note_size();
    else
        resize(state.size, Anchor::Corner);
}

void Window::resize(Size size, Anchor anchor)
{
    const Size now = on_screen(state.size, zoom()), wanted = on_screen(size, zoom());
    if (anchor == Anchor::Centre) {
        const GdkPoint at = position();
        move_to({at.x - (wanted.width - now.width) / 2, at.y - (wanted.height - now.height) / 2});
    }
    if (gtk_window_get_resizable(window))
        gtk_window_resize(window, wanted.width, wanted.height);
    else
        hold_size(size);
}

// GTK gives a window that can't be resized the size that its content asks for.
void Window::hold_size(Size size)
{
    least_size = size;
    size = on_screen(size, zoom());
    gtk_window_set_resizable(window, false);
    gtk_widget_set_size_request(GTK_WIDGET(view.get()), size.width, size.height);
}

void Window::set_least_size(Size size)
{
    least_size = size;
    size = fitted(on_screen(size, zoom_for(size)));
    GdkGeometry limits{.min_width = size.width, .min_height = size.height};
    gtk_window_set_geometry_hints(window, nullptr, &limits, GDK_HINT_MIN_SIZE);
}

} // namespace orvane_yorn::desktop
