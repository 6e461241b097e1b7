#include "platform/http.hpp"

#include "base/number.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "runtime/wait.hpp"

#include <libsoup/soup.h>

namespace orvane_yorn::platform {
namespace {

constexpr int most_redirects = 10;

using Outcome = Result<HttpResponse>;

std::string proxy_variable(const char* name)
{
    const std::string value = environment(name);
    return trimmed(value.empty() ? environment(ascii_lower(name).c_str()) : value);
}

// Only the environment names proxies. None of them could reach this machine's own addresses.
Ref<GProxyResolver> proxies()
{
    std::vector<std::string> direct = {"localhost", "127.0.0.0/8", "::1"};
    const std::string exceptions = proxy_variable("NO_PROXY");
    for (std::string_view host : split(exceptions, ','))
        if (!trim(host).empty())
            direct.push_back(trimmed(host));
    std::vector<char*> list;
    for (std::string& host : direct)
        list.push_back(host.data());
    list.push_back(nullptr);

    Ref<GProxyResolver> resolver(g_simple_proxy_resolver_new(nullptr, list.data()));
    for (auto [scheme, variable] : {std::pair{"http", "HTTP_PROXY"}, {"https", "HTTPS_PROXY"}}) {
        std::string proxy = proxy_variable(variable);
        if (proxy.empty())
            proxy = proxy_variable("ALL_PROXY");
        if (!proxy.empty() && std::ranges::count(direct, "*") == 0)
            g_simple_proxy_resolver_set_uri_proxy(G_SIMPLE_PROXY_RESOLVER(resolver.get()), scheme,
                                                  (proxy.contains("://") ? proxy : "http://" + proxy).c_str());
    }
    return resolver;
}

std::unexpected<Error> failure(std::string_view what, std::string_view url, std::string_view why, int id = 0)
{
    return fail(fmt::format("{} for url ({}): {}", what, url, why), id);
}

// One call from its request to its outcome, which the limits may give before the server does.
class Exchange {
public:
    Exchange(HttpRequest wish, Later<Outcome>::Giver give)
        : request(std::move(wish))
        , give(std::move(give))
    {
        whole_timer = limit(request.whole_limit);
        running.spawn(run());
    }
    Exchange(const Exchange&) = delete;
    ~Exchange() { hang_up(); }

private:
    Loop::Timer limit(std::optional<Loop::Time> time)
    {
        auto expire = [this] {
            give(failure(stream ? "request or response body error" : "error sending request", request.url,
                         "operation timed out", stream ? http_body_failed : http_timed_out));
        };
        return time ? Loop::here().after(*time, expire) : Loop::Timer();
    }

    void saw_life() { step_timer = limit(request.silence_limit); }

    // libsoup reads an unfinished body to its end when the stream is let go, and blocks the thread for that.
    void hang_up()
    {
        if (message)
            g_signal_handlers_disconnect_by_data(message, this);
        if (socket)
            g_socket_shutdown(socket, true, true, nullptr);
        stream = {};
        socket = {};
        message = {};
    }

    static void on_network(Exchange* self, GSocketClientEvent event, GIOStream* connection)
    {
        if (event == G_SOCKET_CLIENT_CONNECTED && G_IS_SOCKET_CONNECTION(connection))
            self->socket = Ref<GSocket>(g_object_ref(g_socket_connection_get_socket(G_SOCKET_CONNECTION(connection))));
        if (event == G_SOCKET_CLIENT_COMPLETE)
            self->saw_life();
    }

    Result<> prepare(const Url& url)
    {
        if (url.scheme != "https" && (request.https_only || url.scheme != "http"))
            return failure("error sending request", url.text(), "URL scheme is not allowed");
        message = Ref<SoupMessage>(soup_message_new(request.method.c_str(), url.text().c_str()));
        if (!message)
            return failure("error sending request", url.text(), "invalid URL");
        soup_message_set_flags(message, SoupMessageFlags(SOUP_MESSAGE_NO_REDIRECT | SOUP_MESSAGE_NEW_CONNECTION));
        for (const auto& [name, value] : request.headers) {
            if (value.find_first_of("\r\n") != std::string::npos)
                return failure("error sending request", url.text(), "invalid header value");
            soup_message_headers_append(soup_message_get_request_headers(message), name.c_str(), value.c_str());
        }
        if (!request.body.empty()) {
            g_autoptr(GBytes) bytes = g_bytes_new(request.body.data(), request.body.size());
            soup_message_set_request_body_from_bytes(message, nullptr, bytes);
        }
        g_signal_connect_swapped(message, "network-event", G_CALLBACK(on_network), this);
        g_signal_connect_swapped(message, "wrote-body-data", G_CALLBACK(+[](Exchange* self) { self->saw_life(); }),
                                 this);
        return {};
    }

    Task<Outcome> send(Url url)
    {
        hang_up();
        if (Result<> prepared = prepare(url); !prepared)
            co_return fail(prepared.error());
        Ref<SoupSession> session(
            soup_session_new_with_options("proxy-resolver", proxies().get(), "timeout", 0, nullptr));
        soup_session_remove_feature_by_type(session, SOUP_TYPE_CONTENT_DECODER);
        step_timer = limit(request.connect_limit ? request.connect_limit : request.silence_limit);
        Ref<GAsyncResult> sent = co_await gio([&](GCancellable* stop, GAsyncReadyCallback done, gpointer data) {
            soup_session_send_async(session, message, G_PRIORITY_DEFAULT, stop, done, data);
        });
        Failure problem;
        stream = Ref<GInputStream>(soup_session_send_finish(session, sent, problem.slot()));
        if (!stream)
            co_return failure("error sending request", url.text(), problem.text());

        HttpResponse response{int(soup_message_get_status(message)), url.text()};
        auto keep = [](const char* name, const char* value, gpointer headers) {
            static_cast<Headers*>(headers)->emplace_back(ascii_lower(name), valid_utf8(value));
        };
        soup_message_headers_foreach(soup_message_get_response_headers(message), keep, &response.headers);
        co_return response;
    }

    // Only 307 and 308 repeat a request as it was. What tells who we are stays with the origin that it was meant for.
    void adapt_to_redirect(int status, bool same_origin)
    {
        const bool plain_get = status < 307 && request.method != "HEAD";
        if (plain_get) {
            request.method = "GET";
            request.body.clear();
        }
        std::erase_if(request.headers, [&](const auto& header) {
            const std::string name = ascii_lower(header.first);
            return (plain_get && name == "content-type")
                || (!same_origin && (name == "cookie" || name == "authorization"));
        });
    }

    Task<Outcome> follow()
    {
        std::optional<Url> url = Url::parse(request.url);
        for (int redirects = 0; url; ++redirects) {
            Outcome response = co_await send(*url);
            const bool moved = response && std::set{301, 302, 303, 307, 308}.contains(response->status);
            if (!moved || !request.follow_redirects || response->header("location").empty())
                co_return response;
            if (redirects == most_redirects)
                co_return failure("error following redirect", request.url, "too many redirects");
            std::optional<Url> next = url->resolve(response->header("location"));
            adapt_to_redirect(response->status, next && next->origin() == url->origin());
            url = next;
        }
        co_return failure("error sending request", request.url, "invalid URL");
    }

    Task<Outcome> read_body(HttpResponse response)
    {
        auto broken = [&](std::string_view why) {
            return failure("request or response body error", request.url, why, http_body_failed);
        };
        const auto announced = parse_integer<std::uint64_t>(response.header("content-length")).value_or(0);
        for (;;) {
            saw_life();
            Ref<GAsyncResult> read = co_await gio([&](GCancellable* stop, GAsyncReadyCallback done, gpointer data) {
                g_input_stream_read_bytes_async(stream, 256 << 10, G_PRIORITY_DEFAULT, stop, done, data);
            });
            Failure problem;
            g_autoptr(GBytes) piece = g_input_stream_read_bytes_finish(stream, read, problem.slot());
            const std::size_t size = piece ? g_bytes_get_size(piece) : 0;
            if (size == 0 && response.body.size() < announced
                && (piece || problem.is(G_IO_ERROR, G_IO_ERROR_PARTIAL_INPUT)))
                co_return fail(fmt::format("Download unvollständig ({}/{} Bytes). Bitte erneut versuchen.",
                                           response.body.size(), announced),
                               http_body_failed);
            if (!piece)
                co_return broken(problem.text());
            if (size == 0)
                co_return std::move(response);
            if (response.body.size() + size > request.most_bytes)
                co_return broken("the response is too large");
            response.body.append(static_cast<const char*>(g_bytes_get_data(piece, nullptr)), size);
            if (request.progress && announced > 0)
                request.progress(std::min(1.0, double(response.body.size()) / double(announced)));
        }
    }

    Task<> run()
    {
        using enum HttpRequest::Body;
        Outcome response = co_await follow();
        if (response && (request.wanted == Read || (request.wanted == ReadOnSuccess && response->succeeded())))
            response = co_await read_body(std::move(*response));
        give(std::move(response));
    }

    HttpRequest request;
    Later<Outcome>::Giver give;
    Ref<SoupMessage> message;
    Ref<GSocket> socket;
    Ref<GInputStream> stream;
    Loop::Timer whole_timer, step_timer;
    Tasks running;
};

// In slices, with the loop's other jobs in between: a package has a hundred megabytes.
Task<Fetched> with_digest(std::string bytes)
{
    constexpr std::size_t slice = 1 << 20;
    g_autoptr(GChecksum) sum = g_checksum_new(G_CHECKSUM_SHA256);
    for (std::size_t done = 0; done < bytes.size(); done += slice) {
        g_checksum_update(sum, reinterpret_cast<const guchar*>(bytes.data() + done),
                          gssize(std::min(slice, bytes.size() - done)));
        Later<bool> turn;
        Loop::here().post([give = turn.giver()] { give(true); });
        co_await turn;
    }
    co_return Fetched{std::move(bytes), g_checksum_get_string(sum)};
}

} // namespace

std::string HttpResponse::header(std::string_view name) const
{
    auto found = std::ranges::find(headers, name, &Headers::value_type::first);
    return found == headers.end() ? "" : found->second;
}

std::string HttpResponse::status_text() const
{
    const std::string_view phrase = soup_status_get_phrase(status);
    return fmt::format("{} {}", status, phrase == "Unknown Error" ? "<unknown status code>" : phrase);
}

Task<Result<HttpResponse>> http(HttpRequest request)
{
    Later<Outcome> outcome;
    Exchange exchange(std::move(request), outcome.giver());
    co_return co_await outcome;
}

Result<json> json_of(const HttpResponse& response, std::string_view requested_url)
{
    if (!response.succeeded())
        return fail(fmt::format("HTTP {} ({})", response.status_text(), requested_url));
    if (std::optional<json> value = parse_json(valid_utf8(response.body)))
        return std::move(*value);
    return fail(trim(response.body).empty() ? "EOF while parsing a value at line 1 column 0"
                                            : fmt::format("the response is not JSON ({})", requested_url));
}

Task<Result<json>> http_json(std::string url)
{
    Outcome response = co_await http({.url = url});
    if (!response)
        co_return fail(response.error().text);
    co_return json_of(*response, url);
}

Task<Result<Fetched>> fetch_file(std::string url, Progress progress, bool https_only)
{
    Outcome response = co_await http({.url = url,
                                      .whole_limit = {},
                                      .silence_limit = 60s,
                                      .most_bytes = 1 << 30,
                                      .https_only = https_only,
                                      .wanted = HttpRequest::Body::ReadOnSuccess,
                                      .progress = std::move(progress)});
    if (!response)
        co_return fail(response.error().text);
    if (!response->succeeded())
        co_return fail(fmt::format("Update-Download HTTP {} ({})", response->status_text(), url));
    co_return co_await with_digest(std::move(response->body));
}

} // namespace orvane_yorn::platform
