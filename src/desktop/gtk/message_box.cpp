/*
 * Turns a message into a GTK dialog, shows it without waiting, and reports the chosen button
 * through a callback. Texts are cut to size and long words made breakable before the dialog
 * appears. The dialog's "response" signal is the one way out: its handler destroys the box and
 * then gives the answer.
 */
#include "desktop/gtk/message_box.hpp"

#include "base/signals.hpp"
#include "base/text.hpp"
#include "desktop/gtk/fitting.hpp"
#include "desktop/page_view.hpp"

namespace orvane_yorn::desktop {
namespace {

// GTK breaks no long word by itself.
void break_words(GtkWidget* widget, gpointer)
{
    if (GTK_IS_LABEL(widget))
        gtk_label_set_line_wrap_mode(GTK_LABEL(widget), PANGO_WRAP_WORD_CHAR);
}

} // namespace

void show_message_box(const MessageBox& message, GtkWindow* parent, std::function<void(int)> answered)
{
    const bool is_of_plugin = view_of(message.parent) == View::PluginHost; // whose window nobody sees
    // The "%s" keeps percent signs in the message from being read as a format. GTK's own OK button
    // responds with -5, which is answered as -1.
    GtkWidget* dialog = gtk_message_dialog_new(
        is_of_plugin ? nullptr : parent, GtkDialogFlags{}, message.is_warning ? GTK_MESSAGE_WARNING : GTK_MESSAGE_INFO,
        message.buttons.empty() ? GTK_BUTTONS_OK : GTK_BUTTONS_NONE, "%s", fitting(message.text, 1500, 25).c_str());
    gtk_container_foreach(GTK_CONTAINER(gtk_message_dialog_get_message_area(GTK_MESSAGE_DIALOG(dialog))), break_words,
                          nullptr);
    // The index is the response, so the first button answers 0. GTK takes a single underscore as
    // the mark of a shortcut key; "a_b" must go in as "a__b".
    for (std::size_t number = 0; number < message.buttons.size(); ++number)
        gtk_dialog_add_button(GTK_DIALOG(dialog),
                              replace_all(fitting(message.buttons[number], 50, 1), "_", "__").c_str(), int(number));
    gtk_window_set_title(GTK_WINDOW(dialog),
                         message.title.empty() ? g_get_application_name() : fitting(message.title, 200, 1).c_str());
    connect(dialog, "response", [answered = std::move(answered)](GtkWidget* box, int response) {
        gtk_widget_destroy(box);
        answered(std::max(response, -1)); // GTK's own responses are below 0
    });
    if (parent && is_of_plugin) // its question ends with it
        g_signal_connect_object(parent, "destroy", G_CALLBACK(+[](GtkWidget*, GtkDialog* box) {
                                    gtk_dialog_response(box, GTK_RESPONSE_DELETE_EVENT);
                                }),
                                dialog, GConnectFlags{});
    gtk_widget_show(dialog);
}

} // namespace orvane_yorn::desktop
