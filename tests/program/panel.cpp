// Stands in for a desktop's panel. Prints the bus name of each icon that registers in its notification area, then the
// signals that it sends, one a line. Notifications are printed too, and the user clicks on each of them.
#include <cstdio>
#include <gio/gio.h>

namespace {

constexpr char watcher[] = "org.kde.StatusNotifierWatcher";
constexpr char description[] = R"(<node><interface name="org.kde.StatusNotifierWatcher">
    <method name="RegisterStatusNotifierItem"><arg type="s"/></method></interface></node>)";

void on_signal(GDBusConnection*, const char*, const char*, const char*, const char* signal, GVariant*, gpointer)
{
    std::puts(signal);
}

void on_register(GDBusConnection* bus, const char* sender, const char*, const char*, const char*, GVariant*,
                 GDBusMethodInvocation* call, gpointer)
{
    // With no interface, signal name or path given, everything this sender emits reaches
    // on_signal. The subscription comes before the answer, so that a signal sent right after
    // registering isn't missed.
    g_dbus_connection_signal_subscribe(bus, sender, nullptr, nullptr, nullptr, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
                                       on_signal, nullptr, nullptr);
    g_dbus_method_invocation_return_value(call, nullptr);
    std::puts(sender);
}

constexpr char notifications[] = "org.freedesktop.Notifications";
constexpr char notifications_path[] = "/org/freedesktop/Notifications";
constexpr char notifications_description[] = R"(<node><interface name="org.freedesktop.Notifications">
    <method name="GetCapabilities"><arg type="as" direction="out"/></method>
    <method name="Notify">
      <arg type="s"/><arg type="u"/><arg type="s"/><arg type="s"/><arg type="s"/><arg type="as"/><arg type="a{sv}"/>
      <arg type="i"/><arg type="u" direction="out"/>
    </method></interface></node>)";

// The id given to the latest notification. It is raised before use, so the first one gets 1; 0 is
// no valid id in this interface.
guint newest = 0;

gboolean click(gpointer bus)
{
    // "default" is the key of the action that stands for a click on the notification itself.
    // Without a destination the signal goes to whoever listens.
    g_dbus_connection_emit_signal(static_cast<GDBusConnection*>(bus), nullptr, notifications_path, notifications,
                                  "ActionInvoked", g_variant_new("(us)", newest, "default"), nullptr);
    return G_SOURCE_REMOVE;
}

void on_notification(GDBusConnection* bus, const char*, const char*, const char*, const char* method,
                     GVariant* arguments, GDBusMethodInvocation* call, gpointer)
{
    if (g_str_equal(method, "GetCapabilities")) {
        const char* const capabilities[] = {"actions", "body", "body-markup", nullptr};
        return g_dbus_method_invocation_return_value(call, g_variant_new("(^as)", capabilities));
    }
    const char *program, *title, *body;
    // The & borrows the strings from arguments instead of copying them, so nothing is freed here.
    // They must be printed before the answer, which gives up the call that holds them. The null
    // places skip what isn't printed.
    g_variant_get(arguments, "(&su&s&s&sasa{sv}i)", &program, nullptr, nullptr, &title, &body, nullptr, nullptr,
                  nullptr);
    std::printf("%s: %s: %s\n", program, title, body);
    g_dbus_method_invocation_return_value(call, g_variant_new("(u)", ++newest));
    // The click comes half a second after the answer, when the client has had time to learn the id
    // that the signal names.
    g_timeout_add(500, click, bus);
}

void offer(GDBusConnection* bus, const char* path, const char* interface, const GDBusInterfaceVTable& handlers)
{
    g_dbus_connection_register_object(bus, path, g_dbus_node_info_new_for_xml(interface, nullptr)->interfaces[0],
                                      &handlers, nullptr, nullptr, nullptr);
}

} // namespace

int main()
{
    // Into a pipe, stdout would keep its lines until the buffer is full; this way a reader gets
    // each one as it is printed.
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    GDBusConnection* bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    static const GDBusInterfaceVTable area = {.method_call = on_register}, service = {.method_call = on_notification};
    // Both objects are there before either name is asked for, so a client that sees a name appear
    // can call at once. The watcher's name is asked for last, and "ready" waits for it.
    offer(bus, "/StatusNotifierWatcher", description, area);
    offer(bus, notifications_path, notifications_description, service);
    g_bus_own_name_on_connection(bus, notifications, G_BUS_NAME_OWNER_FLAGS_NONE, nullptr, nullptr, nullptr, nullptr);
    auto acquired = [](GDBusConnection*, const char*, gpointer) { std::puts("ready"); };
    g_bus_own_name_on_connection(bus, watcher, G_BUS_NAME_OWNER_FLAGS_NONE, acquired, nullptr, nullptr, nullptr);
    for (;;)
        g_main_context_iteration(nullptr, true);
}
