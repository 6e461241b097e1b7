// Stands in for the desktop's portal, and for the user who chooses there what to share: the PipeWire node with this
// number, nothing when it is 0, or something that has just closed when it is -1. With "asks" in its place it prints a
// line at each question and reads the answer. Cameras may be used, unless "no-cameras" follows. Prints a line when it
// is ready.
#include <cstdio>
#include <cstdlib>
#include <gio/gio.h>
#include <gio/gunixfdlist.h>
#include <string>
#include <sys/socket.h>
#include <sys/un.h>

namespace {

constexpr char name[] = "org.freedesktop.portal.Desktop";
const std::string path = "/org/freedesktop/portal/desktop";
constexpr char description[] = R"(<node><interface name="org.freedesktop.portal.ScreenCast">
    <method name="CreateSession"><arg type="a{sv}"/><arg type="o" direction="out"/></method>
    <method name="SelectSources"><arg type="o"/><arg type="a{sv}"/><arg type="o" direction="out"/></method>
    <method name="Start"><arg type="o"/><arg type="s"/><arg type="a{sv}"/><arg type="o" direction="out"/></method>
    <method name="OpenPipeWireRemote"><arg type="o"/><arg type="a{sv}"/><arg type="h" direction="out"/></method>
    <property name="version" type="u" access="read"/>
    <property name="AvailableSourceTypes" type="u" access="read"/>
    <property name="AvailableCursorModes" type="u" access="read"/></interface>
    <interface name="org.freedesktop.portal.Camera">
    <method name="AccessCamera"><arg type="a{sv}"/><arg type="o" direction="out"/></method>
    <method name="OpenPipeWireRemote"><arg type="a{sv}"/><arg type="h" direction="out"/></method>
    <property name="version" type="u" access="read"/>
    <property name="IsCameraPresent" type="b" access="read"/></interface></node>)";

std::string choice;
bool are_cameras_forbidden = false;

void say(const char* line)
{
    std::puts(line);
    // Whoever waits for "ready" or "asks" reads from a pipe, where the line would otherwise stay
    // in the buffer.
    std::fflush(stdout);
}

int connect_to_pipewire()
{
    const int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    std::snprintf(address.sun_path, sizeof address.sun_path, "%s/pipewire-0", g_get_user_runtime_dir());
    if (connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
        std::perror("PipeWire");
    return socket;
}

// Every call is answered twice: at once with the path of a request, and there with what the user has chosen.
void on_call(GDBusConnection* bus, const char* sender, const char*, const char*, const char* method,
             GVariant* parameters, GDBusMethodInvocation* call, gpointer)
{
    const std::string wanted = method;
    // The exception to the two answers: the descriptor goes back at once and no request is made.
    if (wanted == "OpenPipeWireRemote") {
        const int socket = connect_to_pipewire();
        // The list takes over the socket, so it isn't closed here. The 0 in the answer is the
        // place in this list, not the descriptor's own number.
        GUnixFDList* list = g_unix_fd_list_new_from_array(&socket, 1);
        return g_dbus_method_invocation_return_value_with_unix_fd_list(call, g_variant_new("(h)", 0), list);
    }
    if (wanted == "AccessCamera" && are_cameras_forbidden)
        return g_dbus_method_invocation_return_dbus_error(call, "org.freedesktop.portal.Error.NotAllowed", "Disabled");
    // The options are the last argument of each method left here: the first for CreateSession, the
    // second for SelectSources, the third for Start. This reference also keeps token and session
    // valid after the call has been answered.
    GVariant* options = g_variant_get_child_value(parameters, g_variant_n_children(parameters) - 1);
    const char *token = "", *session = "";
    g_variant_lookup(options, "handle_token", "&s", &token);
    g_variant_lookup(options, "session_handle_token", "&s", &session);
    // The portal's rule for paths: the client ":1.42" with the token "t" gets
    // ".../request/1_42/t". A client can work this out beforehand and listen there before it
    // calls, so it can't miss the signal.
    std::string client = sender + 1;
    for (char& letter : client)
        letter = letter == '.' ? '_' : letter;
    const std::string request = path + "/request/" + client + "/" + token;
    // The path goes out before the signal below, in the order that a client expects.
    g_dbus_method_invocation_return_value(call, g_variant_new("(o)", request.c_str()));

    // "asks" gives 0 here, which Start replaces with the number it reads. The other methods make
    // no use of it.
    int node = std::atoi(choice.c_str());
    if (wanted == "Start" && choice == "asks") {
        say("asks");
        // This holds up the whole loop, so no other call is answered until the user has chosen.
        // Without a number the program ends with 1.
        if (std::scanf("%d", &node) != 1)
            std::exit(1);
    }
    GVariantBuilder results;
    g_variant_builder_init(&results, G_VARIANT_TYPE_VARDICT);
    if (wanted == "CreateSession")
        g_variant_builder_add(&results, "{sv}", "session_handle",
                              g_variant_new_string((path + "/session/" + client + "/" + session).c_str()));
    // 57 gives one stream with node 57 and no properties. -1 adds none, yet isn't cancelled below
    // either, so the client is told of a success without streams.
    if (wanted == "Start" && node > 0)
        g_variant_builder_add(&results, "{sv}", "streams", g_variant_new_parsed("[(%u, @a{sv} {})]", guint(node)));
    // In a Response 0 means success and 1 that the user cancelled. Only Start can be cancelled
    // here.
    const guint is_cancelled = wanted == "Start" && node == 0;
    // Sent to the caller alone. Making the value also uses up results, so the builder needs no
    // clearing.
    g_dbus_connection_emit_signal(bus, sender, request.c_str(), "org.freedesktop.portal.Request", "Response",
                                  g_variant_new("(ua{sv})", is_cancelled, &results), nullptr);
}

GVariant* on_read(GDBusConnection*, const char*, const char*, const char*, const char* property, GError**, gpointer)
{
    const std::string wanted = property;
    // The type must match the description: a boolean for IsCameraPresent, unsigned numbers for the
    // rest. The version is 4, and the two masks have their lowest two bits set.
    return wanted == "IsCameraPresent" ? g_variant_new_boolean(true)
                                       : g_variant_new_uint32(wanted == "version" ? 4 : 3);
}

} // namespace

int main(int, char** arguments)
{
    choice = arguments[1];
    // Any second word forbids the cameras; its text isn't compared.
    are_cameras_forbidden = arguments[2] != nullptr;
    GDBusConnection* bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    static const GDBusInterfaceVTable handlers = {.method_call = on_call, .get_property = on_read};
    // Both interfaces are offered at the one path and share the handlers, so on_call tells them
    // apart by the method's name alone.
    for (GDBusInterfaceInfo** offered = g_dbus_node_info_new_for_xml(description, nullptr)->interfaces; *offered;
         ++offered)
        g_dbus_connection_register_object(bus, path.c_str(), *offered, &handlers, nullptr, nullptr, nullptr);
    // The name comes after the objects, so a call made on "ready" finds them.
    auto acquired = [](GDBusConnection*, const char*, gpointer) { say("ready"); };
    g_bus_own_name_on_connection(bus, name, G_BUS_NAME_OWNER_FLAGS_NONE, acquired, nullptr, nullptr, nullptr);
    for (;;)
        g_main_context_iteration(nullptr, true);
}
