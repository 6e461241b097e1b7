#include "video/studio.hpp"

#include "base/system.hpp"
#include "video/line.hpp"

namespace orvane_yorn::video {

Studio::Studio(std::string page_origin)
{
    std::promise<std::string> address;
    std::future<std::string> known = address.get_future();
    thread = std::thread([this, page_origin = std::move(page_origin), address = std::move(address)]() mutable {
        run(page_origin, std::move(address));
    });
    own_address = known.get();
}

Studio::~Studio()
{
    loop.post([this] { is_over = true; });
    thread.join();
}

void Studio::run(const std::string& page_origin, std::promise<std::string> address)
{
    name_this_thread("yorn-video");
    gst_init(nullptr, nullptr);
    ThreadLoop turns;
    loop = turns->address();
    Line::All lines;
    Ref<SoupServer> server(soup_server_new(nullptr, nullptr));
    // It would zip every frame.
    soup_server_remove_websocket_extension(server, SOUP_TYPE_WEBSOCKET_EXTENSION_DEFLATE);
    const std::string path = "/" + random_uuid();
    auto accept = [](SoupServer*, SoupServerMessage*, const char*, SoupWebsocketConnection* socket, gpointer lines) {
        auto& all = *static_cast<Line::All*>(lines);
        all.push_back(std::make_unique<Line>(all, socket));
    };
    soup_server_add_websocket_handler(server, path.c_str(), page_origin.c_str(), nullptr, accept, &lines, nullptr);
    soup_server_listen_local(server, 0, SOUP_SERVER_LISTEN_IPV4_ONLY, nullptr);
    GSList* addresses = soup_server_get_uris(server);
    const int port = addresses ? g_uri_get_port(static_cast<GUri*>(addresses->data)) : 0;
    g_slist_free_full(addresses, reinterpret_cast<GDestroyNotify>(g_uri_unref));
    address.set_value(fmt::format("ws://127.0.0.1:{}{}", port, path));

    while (!is_over) {
        turns.iterate();
        count = int(lines.size());
    }
    lines.clear();
    soup_server_disconnect(server);
    while (turns.poll())
        ; // what has ended still closes its sockets
}

CaptureWay find_capture_way()
{
    Ref<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (bus) {
        g_autoptr(GVariant) version = g_dbus_connection_call_sync(
            bus, "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop", "org.freedesktop.DBus.Properties",
            "Get", g_variant_new("(ss)", "org.freedesktop.portal.ScreenCast", "version"), nullptr,
            G_DBUS_CALL_FLAGS_NONE, 3000, nullptr, nullptr);
        if (version)
            return CaptureWay::Picker;
    }
    const bool is_x11 = environment("WAYLAND_DISPLAY").empty() && !environment("DISPLAY").empty();
    return is_x11 ? CaptureWay::WholeScreen : CaptureWay::None;
}

} // namespace orvane_yorn::video
