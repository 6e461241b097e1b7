// The floor for start-up time and memory: one window with an empty page, which prints when its first frame was drawn.
// With a number it first opens and closes so many windows beside it, one after another, and prints "closed".
#include "desktop/painting.hpp"

#include <webkit2/webkit2.h>

#include <cstdlib>
#include <utility>

namespace {

struct Window {
    GtkWidget* frame = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    WebKitWebView* view;

    explicit Window(WebKitWebView* related = nullptr)
        : view(WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "related-view", related, nullptr)))
    {
        if (orvane_yorn::desktop::paints_directly())
            webkit_settings_set_hardware_acceleration_policy(webkit_web_view_get_settings(view),
                                                             WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
        gtk_window_set_default_size(GTK_WINDOW(frame), 1280, 720);
        gtk_container_add(GTK_CONTAINER(frame), GTK_WIDGET(view));
    }

    void show() const
    {
        webkit_web_view_load_html(
            view, "<script>requestAnimationFrame(() => { document.title = Date.now() })</script>",
            "http://localhost");
        gtk_widget_show_all(frame);
    }
};

// Opens the next one when the last one is gone.
struct Others {
    WebKitWebView* first;
    int left;
    GtkWidget* shown = nullptr;

    void step()
    {
        if (shown)
            return gtk_widget_destroy(std::exchange(shown, nullptr));
        if (left-- == 0)
            g_print("closed\n");
        if (left < 0)
            return;
        const Window window(first);
        shown = window.frame;
        window.show();
    }
};

} // namespace

int main(int count, char** words)
{
    gtk_init(nullptr, nullptr);
    const Window window;
    auto print_title = +[](WebKitWebView* view) { g_print("%s\n", webkit_web_view_get_title(view)); };
    g_signal_connect(window.view, "notify::title", G_CALLBACK(print_title), nullptr);
    window.show();
    Others others{window.view, count > 1 ? std::atoi(words[1]) : 0};
    auto step = +[](gpointer others) -> gboolean {
        static_cast<Others*>(others)->step();
        return G_SOURCE_CONTINUE;
    };
    if (others.left > 0)
        g_timeout_add(200, step, &others);
    gtk_main();
}
