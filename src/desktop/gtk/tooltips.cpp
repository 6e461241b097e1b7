#include "desktop/gtk/tooltips.hpp"

#include "base/signals.hpp"
#include "desktop/gtk/fitting.hpp"

namespace orvane_yorn::desktop {
namespace {

constexpr std::size_t longest = 600, most_lines = 20;

GtkLabel* label_in(GtkWidget* widget)
{
    if (GTK_IS_LABEL(widget))
        return GTK_LABEL(widget);
    GtkLabel* found = nullptr;
    auto look = [](GtkWidget* child, gpointer label) {
        if (GtkLabel* inner = label_in(child))
            *static_cast<GtkLabel**>(label) = inner;
    };
    if (GTK_IS_CONTAINER(widget))
        gtk_container_forall(GTK_CONTAINER(widget), look, &found);
    return found;
}

// All tooltips of the program share one window, which is there by now.
GtkLabel* tooltip_label()
{
    g_autoptr(GList) windows = gtk_window_list_toplevels();
    for (GList* window = windows; window; window = window->next)
        if (std::string_view(G_OBJECT_TYPE_NAME(window->data)) == "GtkTooltipWindow")
            return label_in(GTK_WIDGET(window->data));
    return nullptr;
}

} // namespace

// GTK breaks no long word by itself, and under Wayland it ends the program when a tooltip is wider or higher than
// 32,767 pixels. Where somebody has just pressed a button a menu may have opened, and none lies over that.
void bound_tooltips(WebKitWebView* view)
{
    const auto pressed = std::make_shared<std::pair<int, int>>(-1, -1);
    connect(view, "button-press-event", [pressed](GtkWidget*, GdkEventButton* event) -> gboolean {
        *pressed = {int(event->x), int(event->y)};
        return false;
    });
    connect(view, "query-tooltip",
            [pressed](GtkWidget* widget, gint x, gint y, gboolean by_key, GtkTooltip* tooltip) -> gboolean {
                if (*pressed == std::pair(x, y))
                    return false;
                if (!GTK_WIDGET_GET_CLASS(widget)->query_tooltip(widget, x, y, by_key, tooltip))
                    return false;
                GtkLabel* label = tooltip_label();
                if (!label)
                    return false;
                const std::string_view text = gtk_label_get_text(label);
                if (const std::string shown = fitting(text, longest, most_lines); shown.size() != text.size())
                    gtk_tooltip_set_text(tooltip, shown.c_str());
                gtk_label_set_line_wrap_mode(label, PANGO_WRAP_WORD_CHAR);
                return true;
            });
}

} // namespace orvane_yorn::desktop
