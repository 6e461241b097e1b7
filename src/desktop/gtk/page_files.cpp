/*
 * Answers what web views request under the program's own URI schemes. The page's files come
 * straight from the embedded assets; other schemes are copied into a plain request and handed to
 * the core, whose answer is posted back to the thread that took the request. Counters attached to
 * each view limit how much may be open, read or unsent at a time, and they are raised before the
 * core is asked and lowered with its answer. Both ways end in `finish`, which gives WebKit the
 * body without copying it.
 */
#include "desktop/gtk/page_files.hpp"

#include "base/assets.hpp"
#include "base/glib.hpp"
#include "base/log.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "desktop/gtk/window.hpp"
#include "desktop/page_view.hpp"

namespace orvane_yorn::desktop {
namespace {

// The endings are compared with case, so ".PNG" gets the general type at the end.
const char* media_type(std::string_view path)
{
    static constexpr std::pair<std::string_view, const char*> types[] = {
        {".html", "text/html"},        {".js", "text/javascript"},    {".css", "text/css"},  {".svg", "image/svg+xml"},
        {".png", "image/png"},         {".ico", "image/x-icon"},      {".wav", "audio/wav"}, {".ini", "text/plain"},
        {".json", "application/json"}, {".wasm", "application/wasm"},
    };
    for (auto [ending, type] : types)
        if (path.ends_with(ending))
            return type;
    return "application/octet-stream";
}

// `until_sent` is let go when the body has gone out, on whichever thread.
void finish(WebKitURISchemeRequest* request, SchemeResponse given, std::shared_ptr<void> until_sent = {})
{
    using Kept = std::pair<SchemeResponse, std::shared_ptr<void>>;
    // The answer moves to the heap because WebKit reads the body after this function has returned.
    // The bytes point into it, and letting go of the last reference to them deletes it, together
    // with `until_sent`.
    auto* kept = new Kept(std::move(given), std::move(until_sent));
    const SchemeResponse& answer = kept->first;
    g_autoptr(GBytes) bytes = g_bytes_new_with_free_func(
        answer.body.data(), answer.body.size(), [](gpointer sent) { delete static_cast<Kept*>(sent); }, kept);
    Ref<GInputStream> stream(g_memory_input_stream_new_from_bytes(bytes));
    Ref<WebKitURISchemeResponse> response(webkit_uri_scheme_response_new(stream, gint64(answer.body.size())));
    webkit_uri_scheme_response_set_status(response, answer.status, nullptr);
    webkit_uri_scheme_response_set_content_type(response, answer.media_type.c_str());
    // fetch() sees the type only as a header.
    SoupMessageHeaders* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
    soup_message_headers_append(headers, "Content-Type", answer.media_type.c_str());
    for (const auto& [name, value] : answer.headers)
        soup_message_headers_append(headers, name.c_str(), value.c_str());
    // The response takes over the headers, so they are not freed here.
    webkit_uri_scheme_response_set_http_headers(response, headers);
    webkit_uri_scheme_request_finish_with_response(request, response);
}

void answer_with_file(WebKitURISchemeRequest* request, gpointer)
{
    std::optional<Url> url = Url::parse(webkit_uri_scheme_request_get_uri(request));
    // Another origin, or an address that can't be parsed, leaves the path empty.
    const std::string path = url && url->origin() == page_origin ? url_decode(url->path) : "";
    // "/a.js" is looked up as "/page/a.js" first and then as "/resources/a.js", so a page file
    // hides a resource of the same name.
    std::optional<std::string> file = asset("/page" + path);
    if (!file)
        file = asset("/resources" + path);
    finish(request, {file ? 200 : 404, media_type(path), std::move(file).value_or("")});
}

// Nothing when it is too long.
std::optional<std::string> read_body(WebKitURISchemeRequest* request, std::size_t most)
{
    std::string body;
    Ref<GInputStream> stream(webkit_uri_scheme_request_get_http_body(request));
    std::array<char, 16384> piece;
    for (gssize size;
         stream && (size = g_input_stream_read(stream, piece.data(), piece.size(), nullptr, nullptr)) > 0;) {
        // Checked before the piece is added, so the body stays within `most`; one of exactly that
        // size passes. A request without a stream has an empty body.
        if (body.size() + std::size_t(size) > most)
            return {};
        body.append(piece.data(), std::size_t(size));
    }
    return body;
}

// The copy owns its texts, so it can go to the core while the request itself stays on this thread.
// Without a view the label is empty.
SchemeRequest copy_of(WebKitURISchemeRequest* request)
{
    const char* method = webkit_uri_scheme_request_get_http_method(request);
    WebKitWebView* view = webkit_uri_scheme_request_get_web_view(request);
    const void* label = view ? g_object_get_data(G_OBJECT(view), label_key) : nullptr;
    SchemeRequest copy{label ? static_cast<const char*>(label) : "", method ? method : "GET",
                       webkit_uri_scheme_request_get_uri(request)};
    // Captures nothing, so that it can be passed as a C callback; the list comes in through the
    // pointer.
    auto keep = [](const char* name, const char* value, gpointer list) {
        static_cast<HeaderList*>(list)->emplace_back(name, value);
    };
    if (SoupMessageHeaders* headers = webkit_uri_scheme_request_get_http_headers(request))
        soup_message_headers_foreach(headers, keep, &copy.headers);
    return copy;
}

// The view holds a key, and a request must repeat it in its "x-body-key" header. Without a key on
// the view no request passes. The header's name is compared without case, its value exactly.
bool may_have_body(WebKitURISchemeRequest* request, const HeaderList& headers)
{
    WebKitWebView* view = webkit_uri_scheme_request_get_web_view(request);
    const void* key = view ? g_object_get_data(G_OBJECT(view), body_key_key) : nullptr;
    return key && std::ranges::any_of(headers, [key](const auto& header) {
               return ascii_lower(header.first) == "x-body-key" && header.second == static_cast<const char*>(key);
           });
}

// Of each plugin's page. What is too much at a time is refused: it would fill the memory, and hold up all windows.
struct OpenRequests {
    // Requests that the core has not answered yet. Once this many are open, new ones from a plugin
    // are refused until some are answered.
    static constexpr int most = 10'000;
    // 128 and 256 MiB. The first is compared before a body is read, so the sum can go past it by
    // one body of at most the scheme's `most_body`.
    static constexpr std::size_t most_bytes = 128 << 20, most_unsent = 256 << 20;

    int count = 0;
    bool refuses = false;
    std::size_t bytes = 0;
    // Atomic because a sent body may be let go on another thread; the other fields are used on the
    // thread that takes the requests.
    std::atomic<std::size_t> unsent = 0; // of answers
};

// Counts these bytes among the unsent ones for as long as the value lasts.
std::shared_ptr<void> note_unsent(const std::shared_ptr<OpenRequests>& open, std::size_t size)
{
    open->unsent += size;
    // The pointer is a mere token: its deleter frees nothing and takes the bytes off again.
    // Holding `open` keeps the counter alive after its view has gone.
    return {open.get(), [open, size](void*) { open->unsent -= size; }};
}

std::shared_ptr<OpenRequests> open_requests(WebKitWebView* view)
{
    using Open = std::shared_ptr<OpenRequests>;
    constexpr char key[] = "yorn-open-requests";
    // Made with the view's first request and dropped with the view. The view holds one share;
    // unanswered requests hold others.
    if (!g_object_get_data(G_OBJECT(view), key))
        g_object_set_data_full(G_OBJECT(view), key, new Open(new OpenRequests),
                               [](gpointer open) { delete static_cast<Open*>(open); });
    return *static_cast<Open*>(g_object_get_data(G_OBJECT(view), key));
}

// The scheme is a copy, the core a reference that must outlive the web context.
struct Served {
    Scheme scheme;
    Listener& core;
};

void ask_the_core(WebKitURISchemeRequest* request, gpointer data)
{
    const auto& [scheme, core] = *static_cast<Served*>(data);
    WebKitWebView* view = webkit_uri_scheme_request_get_web_view(request);
    // A request without a view gets counters of its own, starting at zero.
    const std::shared_ptr<OpenRequests> open = view ? open_requests(view) : std::make_shared<OpenRequests>();
    SchemeRequest copy = copy_of(request);
    // The warning is written once, then not again until fewer than 5,000 requests are open, so a
    // plugin at the limit doesn't fill the log.
    if (scheme.view == View::PluginHost && open->count >= OpenRequests::most) {
        if (!std::exchange(open->refuses, true))
            log::warn("[plugins] {} asks for more than {} things at a time: the rest is refused", copy.window,
                      OpenRequests::most);
        return finish(request, {503, "text/plain", "Too many requests at a time"});
    }
    const bool reads_body = scheme.most_body && may_have_body(request, copy.headers);
    // An empty body goes on to the core; no body at all means too much and ends in 413.
    std::optional<std::string> body = "";
    if (reads_body)
        body = open->bytes < OpenRequests::most_bytes ? read_body(request, scheme.most_body) : std::nullopt;
    if (!body)
        return finish(request, {413, "text/plain", ""});
    copy.body = std::move(*body);
    const std::size_t size = copy.body.size();
    g_object_ref(request); // let go on this thread, with the answer
    ++open->count;
    open->bytes += size;
    // May be called on whichever thread, as the work is posted to the one that took the request.
    // It must be called once: each call lowers the counters and gives up the reference taken
    // above.
    auto answer = [request, open, size, home = Loop::here().address()](SchemeResponse response) {
        home.post([request, open, size, response = std::move(response)]() mutable {
            if (--open->count < OpenRequests::most / 2)
                open->refuses = false;
            open->bytes -= size;
            const std::size_t length = response.body.size();
            // With 200 MiB unsent, an answer of 100 MiB is replaced by a 503. When nothing is
            // unsent, an answer of whatever size goes out, so a single large file still works.
            if (open->unsent > 0 && open->unsent + length > OpenRequests::most_unsent)
                response = {503, "text/plain", ""}; // a plugin may ask for large files and read none
            // Counts the body as it is now, which is empty after a refusal.
            auto until_sent = note_unsent(open, response.body.size());
            finish(Ref<WebKitURISchemeRequest>(request), std::move(response), std::move(until_sent));
        });
    };
    core.on_scheme(std::move(copy), answer);
}

} // namespace

void serve_schemes(WebKitWebContext* context, View view, Listener& core)
{
    if (view == View::Page)
        webkit_web_context_register_uri_scheme(context, page_scheme, answer_with_file, nullptr, nullptr);
    // Each registration owns its `Served`, which the context deletes when it drops the scheme.
    for (const Scheme& scheme : core.schemes)
        if (scheme.view == view)
            webkit_web_context_register_uri_scheme(context, scheme.name.c_str(), ask_the_core, new Served{scheme, core},
                                                   [](gpointer data) { delete static_cast<Served*>(data); });
}

} // namespace orvane_yorn::desktop
