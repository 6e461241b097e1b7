// The floor for start-up time and memory: one window with an empty page. Prints when its first frame was drawn.
#include "desktop/painting.hpp"

#include <webkit2/webkit2.h>

int main()
{
    gtk_init(nullptr, nullptr);
    GtkWidget* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    GtkWidget* view = webkit_web_view_new();
    if (orvane_yorn::desktop::paints_directly())
        webkit_settings_set_hardware_acceleration_policy(webkit_web_view_get_settings(WEBKIT_WEB_VIEW(view)),
                                                         WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    gtk_window_set_default_size(GTK_WINDOW(window), 1280, 720);
    gtk_container_add(GTK_CONTAINER(window), view);
    auto print_title = +[](WebKitWebView* view) { g_print("%s\n", webkit_web_view_get_title(view)); };
    g_signal_connect(view, "notify::title", G_CALLBACK(print_title), nullptr);
    webkit_web_view_load_html(WEBKIT_WEB_VIEW(view),
                              "<script>requestAnimationFrame(() => { document.title = Date.now() })</script>", nullptr);
    gtk_widget_show_all(window);
    gtk_main();
}
