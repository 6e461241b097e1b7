// Stands in for a desktop's notification area. Prints the bus name of each icon that registers, then the signals that
// it sends, one a line.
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
    g_dbus_connection_signal_subscribe(bus, sender, nullptr, nullptr, nullptr, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
                                       on_signal, nullptr, nullptr);
    g_dbus_method_invocation_return_value(call, nullptr);
    std::puts(sender);
}

} // namespace

int main()
{
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    GDBusConnection* bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    static const GDBusInterfaceVTable handlers = {.method_call = on_register};
    g_dbus_connection_register_object(bus, "/StatusNotifierWatcher",
                                      g_dbus_node_info_new_for_xml(description, nullptr)->interfaces[0], &handlers,
                                      nullptr, nullptr, nullptr);
    auto acquired = [](GDBusConnection*, const char*, gpointer) { std::puts("ready"); };
    g_bus_own_name_on_connection(bus, watcher, G_BUS_NAME_OWNER_FLAGS_NONE, acquired, nullptr, nullptr, nullptr);
    for (;;)
        g_main_context_iteration(nullptr, true);
}
