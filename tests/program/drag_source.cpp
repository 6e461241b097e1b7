// A window in the screen's corner from which a file can be dragged, as from a file manager.
#include <gtk/gtk.h>

int main(int count, char** words)
{
    gtk_init(&count, &words);
    GtkWidget* window = gtk_window_new(GTK_WINDOW_POPUP);
    gtk_window_set_default_size(GTK_WINDOW(window), 40, 40);
    gtk_widget_add_events(window, GDK_BUTTON_PRESS_MASK);
    gtk_drag_source_set(window, GDK_BUTTON1_MASK, nullptr, 0, GDK_ACTION_COPY);
    gtk_drag_source_add_uri_targets(window);
    auto give = +[](GtkWidget*, GdkDragContext*, GtkSelectionData* data, guint, guint, gpointer path) {
        char* addresses[] = {g_filename_to_uri(static_cast<char*>(path), nullptr, nullptr), nullptr};
        gtk_selection_data_set_uris(data, addresses);
        g_free(addresses[0]);
    };
    g_signal_connect(window, "drag-data-get", G_CALLBACK(give), words[1]);
    gtk_widget_show(window);
    g_print("ready\n");
    gtk_main();
}
