/*
 * Shows the options of a page's drop-down field in a GTK menu below it, and colours such lists to
 * suit a light or dark page. Each entry that is activated stores its index in a value shared with
 * a job that runs after the menu has closed. That job passes the index on to WebKit, closes
 * WebKit's option menu and destroys the list. Lists that are too long are left to the web view,
 * whose own list the same style sheet colours.
 */
#include "desktop/gtk/drop_downs.hpp"

#include "base/glib.hpp"
#include "desktop/gtk/context_menu.hpp"
#include "desktop/gtk/fitting.hpp"
#include "desktop/gtk/signals.hpp"
#include "runtime/loop.hpp"

#include <fmt/format.h>

namespace orvane_yorn::desktop {
namespace {

constexpr char style_class[] = "yorn-drop-down";
// The page's colours, from its tokens.
constexpr char style[] = R"(
.yorn-drop-down {{ padding: 2px 0; border: 1px solid alpha({0}, 0.2); }}
.yorn-drop-down, .yorn-drop-down > *, webkitwebview > window treeview.view {{ color: {0}; background: {1}; }}
.yorn-drop-down > menuitem:disabled, webkitwebview > window treeview.view:disabled {{ color: alpha({0}, 0.5); }}
.yorn-drop-down > menuitem:hover, webkitwebview > window treeview.view:selected {{ color: #ffffff; background: {2}; }}
)";

// Thousands would take seconds. The web view's own list has no widget for each.
constexpr guint most_entries = 500;

gunichar first_letter(const char* text)
{
    return g_unichar_tolower(g_utf8_get_char(text));
}

// To the next entry that begins with the letter, as lists do everywhere.
gboolean go_to_letter(GtkWidget* list, const GdkEventKey* key)
{
    const gunichar letter = g_unichar_tolower(gdk_keyval_to_unicode(key->keyval));
    // Arrows, Enter and Escape have no graphic character, and neither has the space bar, so GTK
    // still handles them.
    if (!g_unichar_isgraph(letter))
        return false;
    g_autoptr(GList) entries = gtk_container_get_children(GTK_CONTAINER(list));
    GList* const selected = g_list_find(entries, gtk_menu_shell_get_selected_item(GTK_MENU_SHELL(list)));
    auto begins_so = [&](GList* entry) {
        auto* item = GTK_MENU_ITEM(entry->data);
        return gtk_widget_get_sensitive(GTK_WIDGET(item)) && first_letter(gtk_menu_item_get_label(item)) == letter;
    };
    // The search starts behind the selected entry and, if it runs off the end, once more from the
    // top. With Ada, Bern and Bonn, "b" goes from Bern to Bonn, and from Bonn past the end and Ada
    // back to Bern. Without a match the selection stays.
    GList* next = selected ? selected->next : entries;
    while (next && !begins_so(next))
        next = next->next;
    for (next = next ? next : entries; next && !begins_so(next);)
        next = next->next;
    if (next)
        gtk_menu_shell_select_item(GTK_MENU_SHELL(list), GTK_WIDGET(next->data));
    return true;
}

gboolean show_list(WebKitWebView* view, WebKitOptionMenu* menu, GdkEvent* click, GdkRectangle* field)
{
    if (webkit_option_menu_get_n_items(menu) > most_entries)
        return false;
    // Both are needed after this handler has returned, so finish keeps references to them.
    const Ref<WebKitOptionMenu> options(g_object_ref(menu));
    const Ref<GtkWidget> list(g_object_ref_sink(gtk_menu_new()));
    gtk_style_context_add_class(gtk_widget_get_style_context(list), style_class);
    gtk_widget_set_size_request(list, field->width, -1);
    gtk_menu_set_reserve_toggle_size(GTK_MENU(list.get()), false);
    // Optional, because index 0 is a real choice and must differ from none.
    const auto chosen = std::make_shared<std::optional<guint>>();
    GtkWidget* current = nullptr;
    for (guint index = 0; index < webkit_option_menu_get_n_items(options); ++index) {
        WebKitOptionMenuItem* option = webkit_option_menu_get_item(options, index);
        // Only the first line is shown, at most 200 characters of it: "Red\nBlue" becomes "Red…".
        GtkWidget* entry =
            gtk_menu_item_new_with_label(fitting(webkit_option_menu_item_get_label(option), 200, 1).c_str());
        gtk_widget_set_sensitive(
            entry, webkit_option_menu_item_is_enabled(option) && !webkit_option_menu_item_is_group_label(option));
        connect(entry, "activate", [chosen, index](GtkMenuItem*) { *chosen = index; });
        gtk_widget_show(entry);
        gtk_menu_shell_append(GTK_MENU_SHELL(list.get()), entry);
        if (webkit_option_menu_item_is_selected(option))
            current = entry;
    }
    connect(list, "key-press-event",
            [](GtkWidget* list, GdkEventKey* key) -> gboolean { return go_to_letter(list, key); });
    // When WebKit closes the menu itself, the list pops down too, and its "unmap" leads to the
    // same finish as a choice.
    g_signal_connect_object(options, "close", G_CALLBACK(gtk_menu_popdown), list, G_CONNECT_SWAPPED);
    // GTK tells the closing first and the choice right after it.
    auto finish = [=](GtkWidget*) {
        Loop::here().post([=] {
            // WebKit must be told of the closing in either case. Without an activation before it,
            // the field keeps its value.
            if (*chosen)
                webkit_option_menu_activate_item(options, **chosen);
            webkit_option_menu_close(options);
            // The list's own "unmap" handler holds a reference to the list; destroying it drops
            // the handler and so ends that circle.
            gtk_widget_destroy(list);
        });
    };
    connect(list, "unmap", finish);
    pop_up(GTK_MENU(list.get()), gtk_widget_get_window(GTK_WIDGET(view)), *field, GDK_GRAVITY_SOUTH_WEST, click);
    // A list that was never mapped sends no "unmap", and WebKit would go on waiting for the close.
    if (!gtk_widget_get_mapped(list))
        finish(list);
    else if (current)
        gtk_menu_shell_select_item(GTK_MENU_SHELL(list.get()), current);
    return true;
}

} // namespace

void show_drop_downs_of(WebKitWebView* view)
{
    connect(view, "show-option-menu", show_list);
}

void colour_drop_downs(bool light)
{
    // Made once, at the first call, which needs a default screen. Later calls load new rules into
    // the same provider, and these replace the old ones.
    static GtkCssProvider* const provider = [] {
        GtkCssProvider* made = gtk_css_provider_new();
        gtk_style_context_add_provider_for_screen(gdk_screen_get_default(), GTK_STYLE_PROVIDER(made),
                                                  GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
        return made;
    }();
    // The colours are, in order, the text, the background and the background of the selected
    // entry.
    const std::string css = light ? fmt::format(style, "#131a25", "#ffffff", "#2155b2")
                                  : fmt::format(style, "#eef1f6", "#181b25", "#3d70c5");
    gtk_css_provider_load_from_data(provider, css.c_str(), -1, nullptr);
}

} // namespace orvane_yorn::desktop
