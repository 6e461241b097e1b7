/*
 * Carries one HTTP request to its outcome with libsoup, on the caller's loop. `http` keeps an
 * `Exchange` in its coroutine frame; there `run` calls `follow`, which sends hop after hop, and
 * then reads the body if the caller wants it. The timers share the stream, the partial response
 * and the giver with that coroutine, so a limit can give the outcome while a read is still
 * waiting. Leaving `http` destroys the `Exchange`, which cuts the connection. `download` adds a
 * sink that passes each piece to a `Target` on the pool, and a file that isn't finished is removed
 * with its `Target`.
 */
#include "platform/http.hpp"

#include "base/number.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "runtime/wait.hpp"

#include <fcntl.h>
#include <libsoup/soup.h>
#include <unistd.h>

namespace orvane_yorn::platform {
namespace {

// Counts redirects, not requests: ten are followed, which makes eleven requests, and an eleventh
// redirect is the error.
constexpr int most_redirects = 10;

using Outcome = Result<HttpResponse>;

// The name as given wins; its lower-case form is read only when that one is unset or empty. A
// value of nothing but blanks counts as set, and comes back as "".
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
    // These pointers lead into the strings of `direct`, so they are gathered only once it is
    // complete: another push_back could move the strings.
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

// An address in texts for the user and the log. Keys travel in queries.
std::string shown(std::string_view address)
{
    // An address that can't be parsed is shown as "", since its secret parts couldn't be told from
    // the rest.
    std::optional<Url> url = Url::parse(address);
    if (!url)
        return "";
    url->credentials.clear();
    url->query.reset();
    url->fragment.reset();
    return url->text();
}

std::unexpected<Error> failure(TextKey what, std::string_view url, Error why, int id = 0)
{
    return fail(what, {{"url", shown(url)}, {"error", std::move(why)}}, id);
}

// Also works while the socket is still connecting: GIO then gives the address it is heading for,
// which `on_network` needs. "" for anything but an IP address.
std::string ip_of(GIOStream* connection)
{
    Ref<GSocketAddress> remote(g_socket_connection_get_remote_address(G_SOCKET_CONNECTION(connection), nullptr));
    return G_IS_INET_SOCKET_ADDRESS(remote.get())
        ? take_text(g_inet_address_to_string(g_inet_socket_address_get_address(G_INET_SOCKET_ADDRESS(remote.get()))))
        : "";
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
    // What has run out is decided when the timer fires, not when it is set. A stream exists once
    // the head has come, so without one the error is `http_timed_out`; with one it is
    // `http_body_timed_out`, or the part read so far when `keep_part` is set. Without a time the
    // timer is empty and never fires.
    Loop::Timer limit(std::optional<Loop::Time> time)
    {
        auto expire = [this] {
            if (stream && request.keep_part)
                return give(std::move(partial));
            give(stream ? failure("error.httpBody", request.url, {"error.httpTimeout"}, http_body_timed_out)
                        : failure("error.httpRequest", request.url, {"error.httpTimeout"}, http_timed_out));
        };
        return time ? Loop::here().after(*time, expire) : Loop::Timer();
    }

    // Replacing the timer starts the silence anew. Without a `silence_limit` this puts an empty
    // timer in place, which also ends a connect limit that was running.
    void saw_life() { step_timer = limit(request.silence_limit); }

    // libsoup reads an unfinished body to its end when the stream is let go, and blocks the thread for that.
    void hang_up()
    {
        // The handlers go first, so that nothing that happens during the teardown calls back into
        // this object.
        if (message)
            g_signal_handlers_disconnect_by_data(message, this);
        // Before the stream is let go: with both directions shut, the read to the body's end finds
        // the end at once and doesn't wait for the server.
        if (socket)
            g_socket_shutdown(socket, true, true, nullptr);
        stream = {};
        socket = {};
        message = {};
    }

    // Connected "swapped", so the `Exchange` comes first and the message, which would come last,
    // is left out.
    static void on_network(Exchange* self, GSocketClientEvent event, GIOStream* connection)
    {
        // libsoup notices a connection that breaks in the middle of a body only with HTTP/1.1.
        if (event == G_SOCKET_CLIENT_TLS_HANDSHAKING && G_IS_TLS_CONNECTION(connection)) {
            const char* protocols[] = {"http/1.1", nullptr};
            g_tls_connection_set_advertised_protocols(G_TLS_CONNECTION(connection), protocols);
        }
        // Asked before the connection is made, for each address that is tried. A refusal closes
        // the socket and ends the whole call, even if the host has other addresses.
        if (event == G_SOCKET_CLIENT_CONNECTING && self->request.may_connect && G_IS_SOCKET_CONNECTION(connection)
            && !self->request.may_connect(ip_of(connection))) {
            g_socket_close(g_socket_connection_get_socket(G_SOCKET_CONNECTION(connection)), nullptr);
            self->give(failure("error.httpRequest", self->request.url, {"error.httpAddress"}));
        }
        // The accessor only lends the socket, hence the extra reference. `hang_up` needs it to cut
        // the connection.
        if (event == G_SOCKET_CLIENT_CONNECTED && G_IS_SOCKET_CONNECTION(connection))
            self->socket = Ref<GSocket>(g_object_ref(g_socket_connection_get_socket(G_SOCKET_CONNECTION(connection))));
        // The connection is ready, TLS included, so the connect limit gives way to the silence
        // limit.
        if (event == G_SOCKET_CLIENT_COMPLETE)
            self->saw_life();
    }

    Result<> prepare(const Url& url)
    {
        // Checked on every hop, so with `https_only` a redirect from https to http fails here too.
        if (url.scheme != "https" && (request.https_only || url.scheme != "http"))
            return failure("error.httpRequest", url.text(), {"error.httpScheme"});
        message = Ref<SoupMessage>(soup_message_new(request.method.c_str(), url.text().c_str()));
        if (!message)
            return failure("error.httpRequest", url.text(), {"error.httpUrl"});
        // `follow` handles redirects itself; if libsoup did, they would pass by the checks on
        // scheme and origin. A new connection for each request makes sure that the network events
        // come, on which `may_connect` and `socket` depend.
        soup_message_set_flags(message, SoupMessageFlags(SOUP_MESSAGE_NO_REDIRECT | SOUP_MESSAGE_NEW_CONNECTION));
        for (const auto& [name, value] : request.headers) {
            // In HTTP/1.1 a line break ends a header, so the rest of such a value would be read as
            // further headers.
            if (value.find_first_of("\r\n") != std::string::npos)
                return failure("error.httpRequest", url.text(), verbatim("invalid header value"));
            soup_message_headers_append(soup_message_get_request_headers(message), name.c_str(), value.c_str());
        }
        if (!request.body.empty()) {
            g_autoptr(GBytes) bytes = g_bytes_new(request.body.data(), request.body.size());
            // The null leaves a Content-Type from the request's own headers as it is.
            soup_message_set_request_body_from_bytes(message, nullptr, bytes);
        }
        g_signal_connect_swapped(message, "network-event", G_CALLBACK(on_network), this);
        // Sending a large body is life as well; otherwise a long upload would count as silence.
        g_signal_connect_swapped(message, "wrote-body-data", G_CALLBACK(+[](Exchange* self) { self->saw_life(); }),
                                 this);
        return {};
    }

    // One hop, without following anything. On success the head is returned and the body waits in
    // `stream`, where `read_piece` takes it up. The previous hop is hung up first.
    Task<Outcome> send(Url url)
    {
        hang_up();
        CO_TRY(prepare(url));
        // Through a proxy, `may_connect` would be shown the proxy's address and not the server's.
        Ref<GProxyResolver> resolver = request.may_connect ? Ref<GProxyResolver>() : proxies();
        // A timeout of 0 turns libsoup's own off; the timers here decide alone.
        Ref<SoupSession> session(
            soup_session_new_with_options("proxy-resolver", resolver.get(), "timeout", 0, nullptr));
        // Without the decoder the body arrives as it was sent, so the bytes received can be
        // compared with Content-Length.
        soup_session_remove_feature_by_type(session, SOUP_TYPE_CONTENT_DECODER);
        step_timer = limit(request.connect_limit ? request.connect_limit : request.silence_limit);
        Ref<GAsyncResult> sent = co_await gio(soup_session_send_async, session, message, G_PRIORITY_DEFAULT);
        Failure problem;
        stream = Ref<GInputStream>(soup_session_send_finish(session, sent, problem.slot()));
        if (!stream)
            co_return failure("error.httpRequest", url.text(), verbatim(problem.text()));

        HttpResponse response{int(soup_message_get_status(message)), url.text()};
        // Names are stored in lower case because `HttpResponse::header` compares them exactly.
        auto keep = [](const char* name, const char* value, gpointer headers) {
            static_cast<Headers*>(headers)->emplace_back(ascii_lower(name), valid_utf8(value));
        };
        soup_message_headers_foreach(soup_message_get_response_headers(message), keep, &response.headers);
        co_return response;
    }

    // Only 307 and 308 repeat a request as it was. What tells who we are stays with the origin that it was meant for.
    void adapt_to_redirect(int status, bool same_origin)
    {
        // A POST answered with 303 becomes a GET without body and Content-Type; a HEAD answered
        // with 302 stays a HEAD.
        const bool plain_get = status < 307 && request.method != "HEAD";
        if (plain_get) {
            request.method = "GET";
            request.body.clear();
        }
        // The request is changed in place, so a header dropped on leaving an origin stays away,
        // even if a later hop leads back there.
        std::erase_if(request.headers, [&](const auto& header) {
            const std::string name = ascii_lower(header.first);
            return (plain_get && name == "content-type")
                || (!same_origin && (name == "cookie" || name == "authorization"));
        });
    }

    // Sends until a response is no redirect to be followed. The loop also ends when there is no
    // `url`, either because the request's address can't be parsed or because a location can't be
    // resolved; both give the error at the end.
    Task<Outcome> follow()
    {
        using enum HttpRequest::Redirects;
        std::optional<Url> url = Url::parse(request.url);
        for (int redirects = 0; url; ++redirects) {
            Outcome response = co_await send(*url);
            const bool moved = response && std::set{301, 302, 303, 307, 308}.contains(response->status);
            if (!moved || request.redirects == None || response->header("location").empty())
                co_return response;
            std::optional<Url> next = url->resolve(response->header("location"));
            const bool same_origin = next && next->origin() == url->origin();
            // The redirect itself is the outcome here, its stream still open, so `run` can read
            // its body like any other.
            if (request.redirects == WithinOrigin && !same_origin)
                co_return response;
            if (redirects == most_redirects)
                co_return failure("error.httpRedirect", request.url, {"error.httpRedirects"});
            adapt_to_redirect(response->status, same_origin);
            url = next;
        }
        co_return failure("error.httpRequest", request.url, {"error.httpUrl"});
    }

    // Nothing at the body's end.
    Task<Result<std::string>> read_piece(std::uint64_t received, std::uint64_t announced)
    {
        saw_life();
        Ref<GAsyncResult> read = co_await gio(g_input_stream_read_bytes_async, stream, 256 << 10, G_PRIORITY_DEFAULT);
        // Stopped between reads, so the time a sink takes to store a piece isn't held against the
        // server.
        step_timer = {};
        Failure problem;
        g_autoptr(GBytes) piece = g_input_stream_read_bytes_finish(stream, read, problem.slot());
        gsize size = 0;
        const auto* data = piece ? static_cast<const char*>(g_bytes_get_data(piece, &size)) : nullptr;
        // An end before the announced length is an error: 600 of 1000 bytes is incomplete. With an
        // unknown length `announced` is 0, so this never applies and an empty piece is simply the
        // end.
        if (size == 0 && received < announced && (piece || problem.is(G_IO_ERROR, G_IO_ERROR_PARTIAL_INPUT)))
            co_return fail("error.downloadIncomplete", {{"received", received}, {"size", announced}}, http_body_failed);
        if (!piece)
            co_return broken(verbatim(problem.text()));
        co_return std::string(data ? data : "", size);
    }

    std::unexpected<Error> broken(Error why) const
    {
        return failure("error.httpBody", request.url, std::move(why), http_body_failed);
    }

    // Into `partial`, which is whole after a success.
    Task<Result<>> read_body()
    {
        // These have none, whatever length they announce.
        if (partial.status == SOUP_STATUS_NOT_MODIFIED || partial.status == SOUP_STATUS_NO_CONTENT
            || request.method == "HEAD")
            co_return {};
        // A missing or unreadable length becomes 0, which stands for unknown.
        const auto announced = parse_integer<std::uint64_t>(partial.header("content-length")).value_or(0);
        // The announced length is only the server's word, so the memory set aside for it stays
        // within `most_bytes`.
        if (!request.sink)
            partial.body.reserve(std::min<std::uint64_t>(announced, request.most_bytes));
        // "<=" allows one more read at exactly the limit. With a limit of 100, a body of 100 bytes
        // then meets its end and succeeds, while one of 101 is too large or, with `keep_part`, is
        // kept up to the piece that passed the limit.
        for (std::uint64_t received = 0; received <= request.most_bytes;) {
            Result<std::string> piece = co_await read_piece(received, announced);
            // Two ways to finish well: an empty piece is the body's end, and a failed read with
            // `keep_part` leaves what has come so far.
            if (piece ? piece->empty() : request.keep_part)
                co_return {};
            if (!piece)
                co_return fail(piece.error());
            received += piece->size();
            // Before the piece is stored, so a sink never gets the one that is too much.
            if (received > request.most_bytes && !request.keep_part)
                co_return broken({"error.httpTooLarge"});
            if (!request.sink)
                partial.body += *piece;
            else if (Result<> taken = co_await request.sink(std::move(*piece)); !taken)
                co_return fail(taken.error());
            if (request.progress)
                request.progress(received, announced);
        }
        co_return {};
    }

    Task<> run()
    {
        Outcome response = co_await follow();
        // If the body isn't wanted, the head alone is the outcome, and the unread rest is cut off
        // by `hang_up`.
        if (response && request.wants_body(*response)) {
            partial = std::move(*response);
            if (Result<> read = co_await read_body(); read)
                response = std::move(partial);
            else
                response = fail(read.error());
        }
        give(std::move(response));
    }

    HttpRequest request;
    Later<Outcome>::Giver give;
    Ref<SoupMessage> message;
    Ref<GSocket> socket;
    Ref<GInputStream> stream;
    HttpResponse partial; // while its body is read
    // `whole_timer` runs from the construction on; `step_timer` holds the connect limit first and
    // the silence limit later.
    Loop::Timer whole_timer, step_timer;
    // Declared last and so destroyed first, while the members that `run` uses still exist.
    Tasks running;
};

// A new file that takes pieces. Lives on the pool; what isn't kept goes with it.
class Target {
public:
    explicit Target(fs::path path)
        : path(std::move(path))
    {
    }
    Target(const Target&) = delete;
    // A file that was never opened here is left alone, as it may be someone else's.
    ~Target()
    {
        if (file >= 0 && !kept)
            unlink(path.c_str());
    }

    Result<> open()
    {
        // The result doesn't matter: a missing file is usual, and whatever stays in the way makes
        // the open fail, since O_EXCL takes no existing file and no link.
        unlink(path.c_str());
        file = Descriptor(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        return file < 0 ? problem() : Result<>();
    }

    Result<> write(std::string_view piece)
    {
        // The sum depends on the order of the pieces. It holds because each write is waited for
        // before the next piece is read.
        g_checksum_update(sum.get(), reinterpret_cast<const guchar*>(piece.data()), gssize(piece.size()));
        size += piece.size();
        return store::write_all(file, piece) ? Result<>() : problem();
    }

    Result<> finish()
    {
        // Write errors may show only when the data goes to the disk, so the file counts as kept
        // only after that.
        if (fdatasync(file) != 0)
            return problem();
        kept = true;
        return {};
    }

    std::uint64_t size = 0;
    std::unique_ptr<GChecksum, decltype(&g_checksum_free)> sum{g_checksum_new(G_CHECKSUM_SHA256), g_checksum_free};

private:
    // Reads errno, so it must come directly after the call that failed.
    Result<> problem() const { return fail(verbatim(g_strerror(errno), http_not_stored)); }

    const fs::path path;
    Descriptor file;
    bool kept = false;
};

} // namespace

std::string HttpResponse::header(std::string_view name) const
{
    // An exact comparison: the name must be given in lower case.
    auto found = std::ranges::find(headers, name, &Headers::value_type::first);
    return found == headers.end() ? "" : found->second;
}

std::string HttpResponse::status_text() const
{
    // libsoup has this one phrase for all codes it doesn't know, so 599 becomes "599 <unknown
    // status code>".
    const std::string_view phrase = soup_status_get_phrase(status);
    return fmt::format("{} {}", status, phrase == "Unknown Error" ? "<unknown status code>" : phrase);
}

Task<Result<HttpResponse>> http(HttpRequest request)
{
    // Declared before the exchange and so destroyed after it. Dropping this coroutine early also
    // destroys the exchange and ends the call.
    Later<Outcome> outcome;
    Exchange exchange(std::move(request), outcome.giver());
    co_return co_await outcome;
}

Result<json> json_of(const HttpResponse& response, std::string_view requested_url)
{
    if (!response.succeeded())
        return fail("error.withDetail",
                    {{"error", fmt::format("HTTP {}", response.status_text())}, {"detail", shown(requested_url)}});
    if (std::optional<json> value = parse_json(valid_utf8(response.body)))
        return std::move(*value);
    if (trim(response.body).empty())
        return fail(verbatim("EOF while parsing a value at line 1 column 0"));
    return fail("error.httpNotJson", {{"url", shown(requested_url)}});
}

Task<Result<json>> http_json(Pool* pool, HttpRequest request)
{
    // Copied first, because the request is moved away in the next line.
    const std::string url = request.url;
    Outcome response = co_await http(std::move(request));
    if (!response)
        co_return fail(response.error());
    co_return co_await on(*pool, [response = std::move(*response), url] { return json_of(response, url); });
}

Task<Result<Download>> download(Pool* pool, fs::path file, HttpRequest request)
{
    // Jobs on the pool hold it too: the call may end while one is writing.
    auto target = std::make_shared<Target>(std::move(file));
    bool opened = false;
    request.wants_body = body_of_success;
    // `opened` is changed on the loop when a piece arrives, not in the job. The reference holds
    // because the sink is used only while this coroutine waits for `http`.
    request.sink = [pool, target, &opened](std::string piece) {
        return on(*pool, [target, first = !std::exchange(opened, true), piece = std::move(piece)] {
            Result<> ready = first ? target->open() : Result<>();
            return ready ? target->write(piece) : ready;
        });
    };
    Outcome response = co_await http(std::move(request));
    if (!response)
        co_return fail(response.error());
    // `body_of_success` kept the body from being read, so the sink never ran and the target never
    // touched the disk.
    if (!response->succeeded())
        co_return Download{std::move(*response)};
    CO_TRY(co_await on(*pool, [target, opened] {
        Result<> ready = opened ? Result<>() : target->open(); // an empty body has no pieces
        return ready ? target->finish() : ready;
    }));
    // Asking for the text closes the checksum, so this has to come after the last piece.
    co_return Download{std::move(*response), target->size, g_checksum_get_string(target->sum.get())};
}

} // namespace orvane_yorn::platform
