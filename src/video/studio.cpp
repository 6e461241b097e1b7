/*
 * Runs a WebSocket server on a loopback port, on a thread of its own, and makes a Line of each
 * socket that passes the handshake. The constructor waits for run() to tell the address; the
 * destructor posts the end and joins. Connections come in through let_in(), which keeps those
 * without a handshake in a bounded list, and they leave it when the WebSocket opens, the
 * connection dies or newer ones need the room. A separate function finds how the screen may be
 * captured.
 */
#include "video/studio.hpp"

#include "base/system.hpp"
#include "video/cameras.hpp"
#include "video/line.hpp"

namespace orvane_yorn::video {
namespace {

// Every program of this machine can connect. The page, which alone knows where to, needs one connection for each peer
// and each capture.
constexpr std::size_t most_strangers = 50;

int port_of(GSocketAddress* address)
{
    return g_inet_socket_address_get_port(G_INET_SOCKET_ADDRESS(address));
}

// `connection` isn't owned; the weak reference in let_in() removes the entry when the object goes.
// The port finds it again when the handshake is done.
struct Door {
    struct Stranger {
        GSocketConnection* connection;
        int port;
    };

    SoupServer* server = nullptr;
    std::vector<Stranger> strangers; // in the order in which they came

    void forget(auto matches) { std::erase_if(strangers, matches); }
};

// The oldest one who hasn't shown to be the page makes room.
gboolean let_in(GSocketService*, GSocketConnection* guest, GObject*, gpointer data)
{
    Door& door = *static_cast<Door*>(data);
    if (door.strangers.size() >= most_strangers) {
        // Only the socket is shut; whoever holds the connection frees it. The entry goes at once,
        // so the 51st guest leaves 50 in the list.
        g_socket_shutdown(g_socket_connection_get_socket(door.strangers[0].connection), true, true, nullptr);
        door.strangers.erase(door.strangers.begin());
    }
    const Ref<GSocketAddress> here(g_socket_connection_get_local_address(guest, nullptr)),
        there(g_socket_connection_get_remote_address(guest, nullptr));
    if (!here || !there)
        return true; // it is gone already
    door.strangers.push_back({guest, port_of(there)});
    auto on_gone = +[](gpointer door, GObject* gone) {
        static_cast<Door*>(door)->forget([gone](const auto& one) { return G_OBJECT(one.connection) == gone; });
    };
    g_object_weak_ref(G_OBJECT(guest), on_gone, &door);
    soup_server_accept_iostream(door.server, G_IO_STREAM(guest), here, there, nullptr);
    return true;
}

int listen_on_loopback(GSocketService* service)
{
    const Ref<GInetAddress> loopback(g_inet_address_new_loopback(G_SOCKET_FAMILY_IPV4));
    // Port 0 lets the system choose, and `bound` tells which it was. The result is 0 if nothing
    // could be bound.
    const Ref<GSocketAddress> wanted(g_inet_socket_address_new(loopback, 0));
    GSocketAddress* bound = nullptr;
    g_socket_listener_add_address(G_SOCKET_LISTENER(service), wanted, G_SOCKET_TYPE_STREAM, G_SOCKET_PROTOCOL_TCP,
                                  nullptr, &bound, nullptr);
    const Ref<GSocketAddress> address(bound);
    return address ? port_of(bound) : 0;
}

} // namespace

Studio::Studio(std::string page_origin, OpenSpeaker open_speaker)
{
    std::promise<std::string> address;
    std::future<std::string> known = address.get_future();
    thread = std::thread(&Studio::run, this, std::move(page_origin), std::move(open_speaker), std::move(address));
    // Blocks until run() has set the address, and by then `loop` too, which the destructor needs.
    own_address = known.get();
}

Studio::~Studio()
{
    loop.post([this] { is_over = true; });
    thread.join();
}

void Studio::run(const std::string& page_origin, const OpenSpeaker& open_speaker, std::promise<std::string> address)
{
    name_this_thread("yorn-video");
    gst_init(nullptr, nullptr);
    // Declared first and so destroyed last: connections that end late still call back into it.
    Door door;
    ThreadLoop turns;
    loop = turns->address();
    Line::All lines{.open_speaker = open_speaker};
    Ref<SoupServer> server(soup_server_new(nullptr, nullptr));
    // It would zip every frame.
    soup_server_remove_websocket_extension(server, SOUP_TYPE_WEBSOCKET_EXTENSION_DEFLATE);
    const std::string path = "/" + random_uuid();
    std::pair known(&door, &lines);
    auto accept = [](SoupServer*, SoupServerMessage* message, const char*, SoupWebsocketConnection* socket,
                     gpointer known) {
        auto& [door, lines] = *static_cast<std::pair<Door*, Line::All*>*>(known);
        const int port = port_of(soup_server_message_get_remote_address(message));
        // The handshake is done, so this one no longer counts as a stranger.
        door->forget([port](const auto& one) { return one.port == port; });
        lines->lines.push_back(std::make_unique<Line>(*lines, socket));
    };
    soup_server_add_websocket_handler(server, path.c_str(), page_origin.c_str(), nullptr, accept, &known, nullptr);
    Ref<GSocketService> service(g_socket_service_new());
    door.server = server;
    g_signal_connect(service, "incoming", G_CALLBACK(let_in), &door);
    const int port = listen_on_loopback(service);
    address.set_value(fmt::format("ws://127.0.0.1:{}{}", port, path));

    while (!is_over) {
        turns.iterate();
        count = int(lines.lines.size());
    }
    // First no new guests, then no lines, then no server; the last turns let the closing finish
    // while what it uses still exists.
    g_socket_service_stop(service);
    g_socket_listener_close(G_SOCKET_LISTENER(service.get()));
    lines.lines.clear();
    soup_server_disconnect(server);
    while (turns.poll())
        ; // what has ended still closes its sockets
}

CaptureWay find_capture_way()
{
    if (has_portal("ScreenCast").value_or(true)) // one that hangs is no leave to take the whole screen
        return CaptureWay::Picker;
    // Xwayland sets DISPLAY in a Wayland session too, so DISPLAY alone proves nothing.
    const bool is_x11 = environment("WAYLAND_DISPLAY").empty() && !environment("DISPLAY").empty();
    return is_x11 ? CaptureWay::WholeScreen : CaptureWay::None;
}

} // namespace orvane_yorn::video
