/*
 * Puts two objects on the session bus, a status-notifier item and its menu, and answers panels
 * from the last state given to `show`. When the watcher appears, the objects are registered once
 * and the item is announced; the reply ends in `settle`, which reports changes through `tell` and
 * releases the callbacks that `show` left waiting. `show` replaces the state first and then emits
 * signals, upon which panels read properties and layout back through `property` and `call`. Clicks
 * come in as method calls and leave through `tell`.
 */
#include "desktop/gtk/tray_icon.hpp"

#include "base/assets.hpp"
#include "base/log.hpp"
#include "base/text.hpp"
#include "desktop/gtk/activation.hpp"

namespace orvane_yorn::desktop {
namespace {

constexpr char watcher[] = "org.kde.StatusNotifierWatcher";
constexpr char item_interface[] = "org.kde.StatusNotifierItem";
constexpr char item_path[] = "/StatusNotifierItem";
constexpr char menu_interface[] = "com.canonical.dbusmenu";
constexpr char menu_path[] = "/StatusNotifierItem/Menu";

// The type is given because an empty list has no element to take it from. The array takes over the
// floating references of its elements.
GVariant* list_of(const char* type, const std::vector<GVariant*>& elements = {})
{
    return g_variant_new_array(G_VARIANT_TYPE(type), elements.data(), elements.size());
}

// Alpha comes first on the bus.
GVariant* pixmaps(const Rgba& icon)
{
    // A copy, since the icon is kept for later reads. Each rotation moves the fourth byte to the
    // front: R G B A becomes A R G B. The length has to be a multiple of four, or the loop would
    // step over the end.
    std::vector<std::uint8_t> argb = icon.rgba;
    for (auto pixel = argb.begin(); pixel != argb.end(); pixel += 4)
        std::rotate(pixel, pixel + 3, pixel + 4);
    GVariant* bytes = g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, argb.data(), argb.size(), 1);
    return list_of("(iiay)", {g_variant_new("(ii@ay)", icon.width, icon.height, bytes)});
}

// A title and a text. The text is read as markup, and has a server's name in it.
GVariant* tooltip(const std::string& lines)
{
    // Without a line break `find` gives npos, which `min` turns into the length, so that
    // everything is title and the text is empty. "A\nB" gives the title "A" and, once the break is
    // trimmed off, the text "B".
    const std::size_t end = std::min(lines.find('\n'), lines.size());
    const std::string rest = take_text(g_markup_escape_text(trimmed(lines.substr(end)).c_str(), -1));
    return g_variant_new("(s@a(iiay)ss)", "", list_of("(iiay)"), lines.substr(0, end).c_str(), rest.c_str());
}

} // namespace

TrayIcon::TrayIcon(std::function<void(TrayEvent)> tell)
    : tell(std::move(tell))
{
    auto appeared = [](GDBusConnection* connection, const char*, const char*, gpointer self) {
        static_cast<TrayIcon*>(self)->offer_on(connection);
        static_cast<TrayIcon*>(self)->announce();
    };
    auto vanished = [](GDBusConnection*, const char*, gpointer self) { static_cast<TrayIcon*>(self)->settle(false); };
    // GLib calls one of the two handlers even if there is no watcher or no bus, so a waiting
    // `placed` gets its answer there too. The watch is never ended and holds a bare `this`, so the
    // object must not go away.
    g_bus_watch_name(G_BUS_TYPE_SESSION, watcher, G_BUS_NAME_WATCHER_FLAGS_NONE, appeared, vanished, this, nullptr);
}

void TrayIcon::offer_on(GDBusConnection* connection)
{
    // A panel that starts again makes the watcher appear again. The objects are still registered
    // then, and only the announcement has to be repeated.
    if (bus)
        return;
    bus = Ref<GDBusConnection>(g_object_ref(connection));
    static const GDBusInterfaceVTable handlers = {
        .method_call =
            [](GDBusConnection*, const char*, const char*, const char*, const char* method, GVariant* arguments,
               GDBusMethodInvocation* invocation, gpointer self) {
                // Takes over the invocation. A null result is sent as an empty reply, which suits
                // methods without return values.
                g_dbus_method_invocation_return_value(invocation,
                                                      static_cast<TrayIcon*>(self)->call(method, arguments));
            },
        .get_property = [](GDBusConnection*, const char*, const char*, const char* interface, const char* name,
                           GError**, gpointer self) { return static_cast<TrayIcon*>(self)->property(interface, name); },
    };
    g_autoptr(GDBusNodeInfo) node =
        g_dbus_node_info_new_for_xml(asset("/resources/shell/tray.xml").value().c_str(), nullptr);
    for (auto [path, interface] : {std::pair{item_path, item_interface}, {menu_path, menu_interface}})
        g_dbus_connection_register_object(bus, path, g_dbus_node_info_lookup_interface(node, interface), &handlers,
                                          this, nullptr, nullptr);
}

void TrayIcon::announce()
{
    auto answered = [](GObject* connection, GAsyncResult* result, gpointer self) {
        Failure failure;
        g_autoptr(GVariant) reply =
            g_dbus_connection_call_finish(G_DBUS_CONNECTION(connection), result, failure.slot());
        if (!reply)
            log::warn("[tray] failed to create tray icon: {}", failure.text());
        static_cast<TrayIcon*>(self)->settle(reply != nullptr);
    };
    // Only the unique bus name is sent, so panels look for the item at the customary path, which
    // `item_path` has to match. No answer within 15 seconds counts as a refusal.
    g_dbus_connection_call(bus, watcher, "/StatusNotifierWatcher", watcher, "RegisterStatusNotifierItem",
                           g_variant_new("(s)", g_dbus_connection_get_unique_name(bus)), nullptr,
                           G_DBUS_CALL_FLAGS_NONE, 15'000, nullptr, answered, this);
}

void TrayIcon::settle(bool now)
{
    // Not yet known counts as not placed: a first false tells nothing, a first true tells
    // Appeared, and a repeated true, as after a new announcement, tells nothing again.
    if (std::exchange(is_placed, now).value_or(false) != now)
        tell({now ? TrayEvent::Kind::Appeared : TrayEvent::Kind::Vanished});
    // The list is emptied before the calls, so each callback runs once, even if one of them calls
    // `show`.
    for (const auto& placed : std::exchange(waiting, {}))
        placed(now);
}

void TrayIcon::emit(const char* path, const char* interface, const char* signal, GVariant* values)
{
    g_dbus_connection_emit_signal(bus, nullptr, path, interface, signal, values, nullptr);
}

void TrayIcon::show(Tray next, std::function<void(bool)> placed)
{
    // Replaced before any signal, because `entry_properties` below reads the new menu. Before
    // there is a bus nothing is emitted; the panel reads this state once the item is announced.
    const Tray last = std::exchange(shown, std::move(next));
    if (bus && last.icon != shown.icon)
        emit(item_path, item_interface, "NewIcon");
    if (bus && last.tooltip != shown.tooltip)
        emit(item_path, item_interface, "NewToolTip");
    if (bus && last.menu != shown.menu) {
        // Some panels read an entry anew only when they are told of that entry.
        std::vector<GVariant*> entries;
        for (int id = 1; id <= int(shown.menu.size()); ++id)
            entries.push_back(g_variant_new("(i@a{sv})", id, entry_properties(id)));
        emit(menu_path, menu_interface, "ItemsPropertiesUpdated",
             g_variant_new("(@a(ia{sv})@a(ias))", list_of("(ia{sv})", entries), list_of("(ias)")));
        // Parent 0 means that the whole menu has changed. `GetLayout` returns the same revision,
        // by which a panel can tell whether its layout is current.
        emit(menu_path, menu_interface, "LayoutUpdated", g_variant_new("(ui)", ++revision, 0));
    }
    // Asks whether the answer is known, not whether it is yes: a known false is passed on at once
    // as well.
    if (is_placed)
        placed(*is_placed);
    else
        waiting.push_back(std::move(placed));
}

GVariant* TrayIcon::property(std::string_view interface, std::string_view name) const
{
    if (name == "IconPixmap")
        return pixmaps(shown.icon);
    if (name == "ToolTip")
        return tooltip(shown.tooltip);
    if (name == "Menu")
        return g_variant_new_object_path(menu_path);
    // The values are in GVariant's text format, hence the quotes within quotes and the type before
    // the 3. `at` throws for an unknown name, so a property added to the interface description
    // needs an entry here or a case above.
    static const std::map<std::string_view, const char*> constants = {
        {"Category", "'Communications'"}, {"Id", "'orvane-tray'"},    {"Title", "'Orvane Yorn'"},
        {"Status", "'Active'"},           {"IconName", "''"},         {"ItemIsMenu", "false"},
        {"Version", "uint32 3"},          {"TextDirection", "'ltr'"},
    };
    // Both interfaces have a property of this name, with different values.
    const bool menu_status = interface == menu_interface && name == "Status";
    return g_variant_parse(nullptr, menu_status ? "'normal'" : constants.at(name), nullptr, nullptr, nullptr);
}

// The menu itself is entry 0; its entries count from 1.
GVariant* TrayIcon::entry_properties(int id) const
{
    if (id < 1 || id > int(shown.menu.size()))
        return id == 0 ? g_variant_new_parsed("{'children-display': <'submenu'>}") : list_of("{sv}");
    const MenuItem& item = shown.menu[id - 1];
    if (item.kind == MenuItem::Kind::Separator)
        return g_variant_new_parsed("{'type': <'separator'>}");
    // A single underscore would mark the next letter as an access key; "a_b" is sent as "a__b" and
    // shown with one.
    return g_variant_new_parsed("{'label': <%s>, 'enabled': <%b>}", replace_all(item.label, "_", "__").c_str(),
                                gboolean(item.enabled));
}

GVariant* TrayIcon::layout(int id) const
{
    std::vector<GVariant*> children;
    // Only the menu itself has children, so the recursion ends after one level.
    for (int child = 1; id == 0 && child <= int(shown.menu.size()); ++child)
        children.push_back(g_variant_new_variant(layout(child)));
    return g_variant_new("(i@a{sv}@av)", id, entry_properties(id), list_of("v", children));
}

void TrayIcon::menu_event(GVariant* event)
{
    int id = 0;
    const char* what = nullptr;
    g_variant_get(event, "(i&svu)", &id, &what, nullptr, nullptr);
    // A panel may still show an older, longer menu, so the number is checked against the present
    // one before it is used as an index.
    if (std::string_view(what) != "clicked" || id < 1 || id > int(shown.menu.size()) || !shown.menu[id - 1].enabled)
        return;
    note_outside_click();
    tell({TrayEvent::Kind::Chosen, shown.menu[id - 1].id});
}

// The bus has checked the arguments against the interface.
GVariant* TrayIcon::call(std::string_view method, GVariant* arguments)
{
    // Fetched before the method is known, so every method in the interface description needs at
    // least one argument.
    g_autoptr(GVariant) first = g_variant_get_child_value(arguments, 0);
    if (method == "GetLayout")
        return g_variant_new("(u@(ia{sv}av))", revision, layout(g_variant_get_int32(first)));
    if (method == "GetGroupProperties") {
        gsize count = 0;
        const auto* ids = static_cast<const int*>(g_variant_get_fixed_array(first, &count, sizeof(int)));
        std::vector<GVariant*> entries;
        // An empty request means all entries, the menu itself included. Numbers that don't exist
        // are left out: of 2 and 9 in a menu of three, only 2 is answered.
        for (int id = 0; id <= int(shown.menu.size()); ++id)
            if (count == 0 || std::count(ids, ids + count, id) > 0)
                entries.push_back(g_variant_new("(i@a{sv})", id, entry_properties(id)));
        return g_variant_new("(@a(ia{sv}))", list_of("(ia{sv})", entries));
    }
    if (method == "EventGroup") {
        for (gsize index = 0; index < g_variant_n_children(first); ++index) {
            g_autoptr(GVariant) event = g_variant_get_child_value(first, index);
            menu_event(event);
        }
        // The reply lists the numbers that weren't found; none are ever named.
        return g_variant_new("(@ai)", list_of("i"));
    }
    // False says that the panel needn't fetch the layout again before opening the menu, as `show`
    // announces each change itself.
    if (method == "AboutToShow")
        return g_variant_new("(b)", false);
    if (method == "AboutToShowGroup")
        return g_variant_new("(@ai@ai)", list_of("i"), list_of("i"));
    if (method == "Event")
        menu_event(arguments);
    if (method == "ProvideXdgActivationToken")
        note_outside_click(g_variant_get_string(first, nullptr));
    if (method == "Activate") {
        note_outside_click();
        tell({TrayEvent::Kind::Activated});
    }
    return nullptr;
}

} // namespace orvane_yorn::desktop
