#include "features/plugins/server.hpp"

#include "base/text.hpp"
#include "features/plugins/http_request.hpp"

namespace orvane_yorn::features::plugins {
namespace {

using Stream = Ref<GSocketConnection>;

// Every program and user of this machine can connect, and web pages can too.
constexpr int most_connections = 50;
constexpr std::size_t most_unanswered = 128 << 20;

// 408 when nothing comes in time, 400 when the other side has gone.
Task<std::expected<std::string, int>> read_some(Stream stream, Loop::Time limit)
{
    GInputStream* input = g_io_stream_get_input_stream(G_IO_STREAM(stream.get()));
    std::optional<Ref<GAsyncResult>> read =
        co_await within(limit, gio(g_input_stream_read_bytes_async, input, 65'536, G_PRIORITY_DEFAULT));
    if (!read)
        co_return std::unexpected(408);
    g_autoptr(GBytes) bytes = g_input_stream_read_bytes_finish(input, *read, nullptr);
    gsize size = 0;
    const auto* data = bytes ? static_cast<const char*>(g_bytes_get_data(bytes, &size)) : nullptr;
    if (size == 0)
        co_return std::unexpected(400);
    co_return std::string(data, size);
}

// What one server's connections take.
struct Load {
    int connections = 0;
    std::size_t bytes = 0; // of requests
};

// The part of one connection.
class Share {
public:
    explicit Share(const std::shared_ptr<Load>& load)
        : load(load)
    {
        ++load->connections;
    }
    Share(const Share&) = delete;
    ~Share()
    {
        --load->connections;
        load->bytes -= bytes;
    }

    bool take(std::size_t more)
    {
        bytes += more;
        return (load->bytes += more) <= most_unanswered;
    }

private:
    const std::shared_ptr<Load> load;
    std::size_t bytes = 0;
};

// The body of a request that is refused by its head isn't read.
Task<RequestReader> read_request(Stream stream, Share* share)
{
    using enum RequestReader::State;
    RequestReader reader;
    while (reader.state == Head || (reader.state == Body && is_for_this_machine(reader.head))) {
        const auto bytes = co_await read_some(stream, reader.state == Head ? 15s : 30s);
        if (bytes && share->take(bytes->size())) {
            reader.take(*bytes);
        } else {
            reader.state = Refused;
            reader.refusal = bytes ? 503 : bytes.error();
        }
    }
    co_return reader;
}

std::string field_text(const json& value)
{
    if (value.is_string())
        return value.get<std::string>();
    if (!value.is_array())
        return to_text(value);
    std::vector<std::string> texts;
    for (const json& element : value)
        texts.push_back(element.is_string() ? element.get<std::string>() : to_text(element));
    return join(texts, ", ");
}

struct Response {
    std::string bytes;
    json body = nullptr; // a long one follows as the page has sent it
};

Response response_to(json reply)
{
    const json& status = member(reply, "status");
    const bool is_status = status.is_number_integer() && status >= 100 && status <= 999;
    HttpFields fields;
    if (const json& headers = member(reply, "headers"); headers.is_object())
        for (const auto& [name, value] : headers.items())
            fields[ascii_lower(name)] = field_text(value);
    std::string room;
    const std::string_view body = bytes_in(reply, "body", room).value_or("");
    std::string head = response_head(is_status ? status.get<int>() : 200, fields, body.size());
    if (member(reply, "body").is_binary())
        return {std::move(head), std::move(reply["body"])};
    return {head.append(body)};
}

Task<Response> answer(App* app, HostRef host, std::uint16_t port, RequestReader request)
{
    if (request.state == RequestReader::State::Refused)
        co_return {response_bytes(request.refusal, {}, "")};
    if (!is_for_this_machine(request.head))
        co_return {response_bytes(403, {}, "Forbidden")};
    // A long body would hold up all that is on its way to the page, so the page fetches it.
    constexpr std::size_t most_in_call = 64 << 10;
    const std::uint64_t number = app->part<Hosts>().counter++;
    const bool is_long = request.body.size() > most_in_call;
    json arguments = {{"body", is_long ? "" : to_base64(request.body)},
                      {"bodyNumber", is_long ? json(number) : json()},
                      {"headers", request.head.fields},
                      {"method", request.head.method},
                      {"port", port},
                      {"url", request.head.target}};
    if (is_long)
        host->bodies[number] = std::move(request.body);
    Reply reply = co_await call_host(app, host, "http", std::move(arguments), 60s);
    host->bodies.erase(number);
    if (!reply)
        co_return {response_bytes(502, {}, i18n::plain(reply.error(), "de"))};
    co_return co_await on(app->pool, [reply = std::move(*reply)]() mutable { return response_to(std::move(reply)); });
}

// Who takes nothing for a minute gets no more.
Task<> write(Stream stream, std::string_view bytes)
{
    constexpr std::size_t most_at_once = 1 << 20;
    GOutputStream* output = g_io_stream_get_output_stream(G_IO_STREAM(stream.get()));
    for (bool goes_on = true; goes_on && !bytes.empty(); bytes.remove_prefix(std::min(bytes.size(), most_at_once))) {
        const std::string_view next = bytes.substr(0, most_at_once);
        auto written = co_await within(
            60s, gio(g_output_stream_write_all_async, output, next.data(), next.size(), G_PRIORITY_DEFAULT));
        goes_on = written && g_output_stream_write_all_finish(output, *written, nullptr, nullptr);
    }
}

Task<> serve(App* app, HostRef host, std::uint16_t port, Stream stream, std::shared_ptr<Load> load)
{
    Share share(load);
    RequestReader request = co_await read_request(stream, &share);
    Response response = co_await answer(app, host, port, std::move(request));
    co_await write(stream, response.bytes);
    if (response.body.is_binary()) {
        const auto& body = response.body.get_binary();
        co_await write(stream, {reinterpret_cast<const char*>(body.data()), body.size()});
    }
    g_socket_shutdown(g_socket_connection_get_socket(stream), false, true, nullptr);
    app->pool.post([body = std::move(response.body)]() mutable { const json freed = std::move(body); });
}

Outcome open_port(const Caller& caller, const json& arguments)
{
    constexpr std::size_t most_servers = 64; // the program has only so many files
    if (caller.host->servers.size() >= most_servers)
        return refuse("listen EACCES: too many servers", "EACCES");
    const json& wanted = member(arguments, "port");
    const std::uint64_t number = wanted.is_number_unsigned() ? wanted.get<std::uint64_t>() : 0;
    const auto port = std::uint16_t(std::min<std::uint64_t>(number, UINT16_MAX));
    Ref<GInetAddress> loopback(g_inet_address_new_loopback(G_SOCKET_FAMILY_IPV4));
    Ref<GSocketAddress> address(g_inet_socket_address_new(loopback, port));
    GSocketAddress* bound = nullptr;
    Ref<GSocketListener> listener(g_socket_listener_new());
    Failure problem;
    if (!g_socket_listener_add_address(listener, address, G_SOCKET_TYPE_STREAM, G_SOCKET_PROTOCOL_TCP, nullptr, &bound,
                                       problem.slot())) {
        const char* code = problem.is(G_IO_ERROR, G_IO_ERROR_ADDRESS_IN_USE) ? "EADDRINUSE" : "EACCES";
        return refuse(fmt::format("listen {}: address already in use 127.0.0.1:{} ({})", code, port, problem.text()),
                      code);
    }
    const std::uint16_t open = g_inet_socket_address_get_port(G_INET_SOCKET_ADDRESS(bound));
    g_object_unref(bound);
    caller.host->servers[open] = std::make_unique<Server>(*caller.app, caller.host, std::move(listener), open);
    return json{{"port", open}};
}

void close_port(const Caller& caller, const json& arguments)
{
    caller.host->servers.erase(std::uint16_t(integer(arguments, "port").value_or(0)));
}

} // namespace

Server::Server(App& app, const HostRef& host, Ref<GSocketListener> given, std::uint16_t port)
    : listener(std::move(given))
{
    accepting.spawn(accept(&app, host, listener, port));
}

Server::~Server()
{
    accepting.end_now();
    g_socket_listener_close(listener);
}

Task<> Server::accept(App* app, std::weak_ptr<Host> host, Ref<GSocketListener> listener, std::uint16_t port)
{
    const auto load = std::make_shared<Load>();
    for (;;) {
        while (load->connections >= most_connections)
            co_await sleep(100ms);
        Ref<GAsyncResult> accepted = co_await gio(g_socket_listener_accept_async, listener);
        Stream stream(g_socket_listener_accept_finish(listener, accepted, nullptr, nullptr));
        if (!stream)
            co_await sleep(100ms); // out of file descriptors, perhaps for a while
        else if (HostRef alive = host.lock())
            app->tasks.spawn(serve(app, alive, port, std::move(stream), load));
    }
}

const Operations server_operations = {{"http.listen", open_port}, {"http.close", close_port}};

} // namespace orvane_yorn::features::plugins
