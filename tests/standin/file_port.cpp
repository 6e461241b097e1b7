/*
 * Serves file contents over TCP to clients that hold a key. listen() accepts connections and
 * spawns a serve() for each; that reads the key, takes the matching permit out of the world's
 * files, and goes on to receive() or send(). The coroutines run on one loop and share the world's
 * Files, whose settings can slow them down or break them off. How an upload ended is told through
 * the client's ordinary connection, not through this one.
 */
#include "standin/file_port.hpp"

#include "runtime/wait.hpp"

namespace orvane_yorn::standin {
namespace {

// A piece is 262144 bytes; the delay for trials comes once per piece.
constexpr std::size_t key_length = 32, piece_size = 1 << 18;

// "" at the end.
Task<std::string> read_some(GInputStream* input, std::size_t most)
{
    std::string bytes(most, 0);
    const Ref<GAsyncResult> result =
        co_await gio(g_input_stream_read_async, input, bytes.data(), bytes.size(), G_PRIORITY_DEFAULT);
    // A failed read gives -1, which becomes 0 here, so callers see errors and the end of the
    // stream alike as "".
    bytes.resize(std::max<gssize>(g_input_stream_read_finish(input, result, nullptr), 0));
    co_return bytes;
}

Task<bool> write_all(GOutputStream* output, std::string_view bytes)
{
    // Only a view is held, so the caller has to keep the bytes alive until this has finished.
    const Ref<GAsyncResult> result =
        co_await gio(g_output_stream_write_all_async, output, bytes.data(), bytes.size(), G_PRIORITY_DEFAULT);
    co_return g_output_stream_write_all_finish(output, result, nullptr, nullptr);
}

void report(World& world, const Files::Permit& permit, int status, std::string_view message)
{
    // The client may have left during the transfer; at() would throw then.
    if (world.clients.contains(permit.client) && !world.files.is_silent)
        world.tell(world.clients.at(permit.client), "notifystatusfiletransfer",
                   {{{"clientftfid", permit.clientftfid},
                     {"status", std::to_string(status)},
                     {"msg", std::string(message)},
                     {"size", std::to_string(permit.size)}}});
}

Task<> receive(World* world, GInputStream* input, Files::Permit permit)
{
    Files& files = world->files;
    std::string bytes;
    bytes.reserve(permit.size);
    // The limit for trials is looked at between reads, not within one.
    while (bytes.size() < permit.size && bytes.size() < files.breaks_off_after.value_or(UINT64_MAX)) {
        // Doesn't ask for more than the permit's size, so surplus bytes are left unread.
        const std::string more =
            co_await read_some(input, std::min<std::uint64_t>(permit.size - bytes.size(), piece_size));
        if (more.empty())
            break;
        bytes += more;
        if (files.delay > 0ms)
            co_await sleep(files.delay);
    }
    // Reached with too few bytes after a break or the end of the stream. Nothing is stored in
    // either case.
    if (bytes.size() < permit.size || files.loses_uploads)
        co_return report(*world, permit, 2054, "file input/output error");
    // Stores before reporting, so a client that hears "complete" can find the file.
    files.put(permit.place.channel, permit.place.path, std::move(bytes));
    report(*world, permit, 2065, "file transfer complete");
}

Task<> send(World* world, GOutputStream* output, Files::Permit permit)
{
    // A copy, as the stored file may be replaced while this one waits.
    const std::string bytes = world->files.stored[permit.place].bytes;
    const std::uint64_t end = std::min<std::uint64_t>(bytes.size(), world->files.breaks_off_after.value_or(UINT64_MAX));
    for (std::size_t sent = 0; sent < end; sent += piece_size) {
        if (world->files.delay > 0ms)
            co_await sleep(world->files.delay);
        // 600000 bytes go out as 262144, 262144 and 75712. Unlike in receive(), the limit is exact
        // here, because `end` already includes it.
        const std::string_view piece = std::string_view(bytes).substr(sent, std::min(piece_size, end - sent));
        if (const bool taken = co_await write_all(output, piece); !taken)
            co_return;
    }
}

Task<> serve(World* world, Ref<GSocketConnection> connection)
{
    GInputStream* input = g_io_stream_get_input_stream(G_IO_STREAM(connection.get()));
    std::string key;
    // The key may come in several reads. Each asks just for what's missing, so the first bytes of
    // an upload stay in the stream for receive().
    while (key.size() < key_length) {
        const std::string more = co_await read_some(input, key_length - key.size());
        if (more.empty())
            co_return;
        key += more;
    }
    // Extracting uses the permit up: a key works for one connection. An unknown key ends the
    // connection without a word.
    const auto permit = world->files.permits.extract(key);
    if (!permit)
        co_return;
    if (permit.mapped().upload)
        co_await receive(world, input, permit.mapped());
    else
        co_await send(world, g_io_stream_get_output_stream(G_IO_STREAM(connection.get())), permit.mapped());
}

Task<> listen(World* world, Ref<GSocketListener> listener, Tasks* tasks)
{
    for (;;) {
        const Ref<GAsyncResult> result = co_await gio(g_socket_listener_accept_async, listener);
        Ref<GSocketConnection> connection(g_socket_listener_accept_finish(listener, result, nullptr, nullptr));
        // Spawned rather than awaited, so a slow transfer doesn't hold up the next client.
        if (connection)
            tasks->spawn(serve(world, std::move(connection)));
    }
}

} // namespace

FilePort::FilePort(World& world)
    : world(world)
{
    const Ref<GSocketListener> listener(g_socket_listener_new());
    const Ref<GInetAddress> loopback(g_inet_address_new_loopback(G_SOCKET_FAMILY_IPV4));
    // Port 0 lets the system choose a free one; `got` brings back the address with the real
    // number.
    const Ref<GSocketAddress> wanted(g_inet_socket_address_new(loopback, 0));
    GSocketAddress* got = nullptr;
    Failure failure;
    if (!g_socket_listener_add_address(listener, wanted, G_SOCKET_TYPE_STREAM, G_SOCKET_PROTOCOL_TCP, nullptr, &got,
                                       failure.slot()))
        throw std::runtime_error(failure.text());
    // Takes over the reference that the listener handed out through `got`.
    const Ref<GSocketAddress> address(got);
    world.files.port = g_inet_socket_address_get_port(G_INET_SOCKET_ADDRESS(got));
    tasks.spawn(listen(&world, listener, &tasks));
}

FilePort::~FilePort()
{
    // 0 tells the world that there's no file port any more.
    world.files.port = 0;
}

} // namespace orvane_yorn::standin
