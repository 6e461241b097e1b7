/*
 * Turns a tree of menu items into a GTK menu, pops it up at a point over a widget and hands the
 * chosen id to a callback. The entries of all submenus share one string that starts out empty, and
 * the entry that is activated writes its id there. Once the menu is unmapped, a job on the loop
 * reads that string, calls back and destroys the menu, so closing it without a choice yields an
 * empty id.
 */
#include "desktop/gtk/context_menu.hpp"

#include "base/glib.hpp"
#include "base/log.hpp"
#include "base/signals.hpp"
#include "base/text.hpp"
#include "runtime/loop.hpp"

namespace orvane_yorn::desktop {
namespace {

using Choice = std::shared_ptr<std::string>;

// GTK ends the program when a menu would have to be too wide.
constexpr std::size_t longest_label = 200;

GtkWidget* new_image(const std::optional<Rgba>& icon)
{
    // Without an icon this stays an empty image that still asks for its 16 by 16 pixels, which
    // keeps the labels in line.
    GtkWidget* image = gtk_image_new();
    gtk_widget_set_size_request(image, 16, 16);
    if (icon) {
        // g_bytes_new copies the pixels, so the image doesn't depend on the item's lifetime. Rows
        // are packed at four bytes a pixel: an icon 16 wide has rows of 64 bytes.
        g_autoptr(GBytes) bytes = g_bytes_new(icon->rgba.data(), icon->rgba.size());
        Ref<GdkPixbuf> pixels(
            gdk_pixbuf_new_from_bytes(bytes, GDK_COLORSPACE_RGB, true, 8, icon->width, icon->height, icon->width * 4));
        gtk_image_set_from_pixbuf(GTK_IMAGE(image), pixels);
    }
    return image;
}

GtkWidget* new_menu(const std::vector<MenuItem>& items, const Choice& choice);

// Where one entry of a menu has an icon, all leave room for one.
GtkWidget* new_entry(const MenuItem& item, bool with_icon, const Choice& choice)
{
    if (item.kind == MenuItem::Kind::Separator)
        return gtk_separator_menu_item_new();
    const bool check = item.kind == MenuItem::Kind::Check;
    GtkWidget* entry = check ? gtk_check_menu_item_new() : gtk_menu_item_new();
    // Setting the mark activates the entry, so it has to come before the handler is connected
    // below. Otherwise a checked item would count as chosen before the user has done anything.
    if (check)
        gtk_check_menu_item_set_active(GTK_CHECK_MENU_ITEM(entry), item.checked);
    GtkWidget* row = gtk_box_new(GTK_ORIENTATION_HORIZONTAL, 6);
    if (with_icon)
        gtk_container_add(GTK_CONTAINER(row), new_image(item.icon));
    gtk_container_add(GTK_CONTAINER(row), gtk_label_new(cut_chars(item.label, longest_label).c_str()));
    gtk_container_add(GTK_CONTAINER(entry), row);
    gtk_widget_set_sensitive(entry, item.enabled);
    // An entry with a submenu only opens it and writes no id.
    if (item.submenu.empty())
        connect(entry, "activate", [choice, id = item.id](GtkMenuItem*) { *choice = id; });
    else
        gtk_menu_item_set_submenu(GTK_MENU_ITEM(entry), new_menu(item.submenu, choice));
    return entry;
}

GtkWidget* new_menu(const std::vector<MenuItem>& items, const Choice& choice)
{
    GtkWidget* menu = gtk_menu_new();
    const bool with_icons = std::ranges::any_of(items, [](const MenuItem& item) { return item.icon.has_value(); });
    for (const MenuItem& item : items) {
        GtkWidget* entry = new_entry(item, with_icons, choice);
        gtk_widget_show_all(entry);
        gtk_menu_shell_append(GTK_MENU_SHELL(menu), entry);
    }
    return menu;
}

void pop_up(GtkMenu* menu, GdkWindow* window, GdkPoint at)
{
    // GTK wants the click that asked for it, and the page has long since taken that.
    g_autoptr(GdkEvent) click = gdk_event_new(GDK_BUTTON_PRESS);
    // Freeing the event also releases its window, hence the extra reference.
    click->button.window = GDK_WINDOW(g_object_ref(window));
    gdk_event_set_device(click, gdk_seat_get_pointer(gdk_display_get_default_seat(gdk_window_get_display(window))));
    const GdkRectangle place = {at.x, at.y, 1, 1};
    gtk_menu_popup_at_rect(menu, window, &place, GDK_GRAVITY_NORTH_WEST, GDK_GRAVITY_NORTH_WEST, click);
}

} // namespace

void show_context_menu(GtkWidget* over, const std::vector<MenuItem>& items, GdkPoint at,
                       std::function<void(std::string)> chosen)
{
    if (!gtk_widget_get_mapped(over))
        return chosen("");
    const Choice choice = std::make_shared<std::string>();
    GtkWidget* menu = GTK_WIDGET(g_object_ref_sink(new_menu(items, choice)));
    // GTK tells the closing first and the choice right after it.
    auto finish = [=](GtkWidget*) {
        Loop::here().post([=] {
            chosen(*choice);
            gtk_widget_destroy(Ref<GtkWidget>(menu));
        });
    };
    pop_up(GTK_MENU(menu), gtk_widget_get_window(over), at);
    // A menu that GTK didn't map will send no "unmap", so the callback would never come unless
    // finish is called by hand.
    if (gtk_widget_get_mapped(menu)) {
        connect(menu, "unmap", finish);
    } else {
        log::error("[context-menu] failed to show menu: the pointer belongs to another window");
        finish(menu);
    }
}

} // namespace orvane_yorn::desktop
