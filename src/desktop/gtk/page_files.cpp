#include "desktop/gtk/page_files.hpp"

#include "base/assets.hpp"
#include "base/glib.hpp"
#include "base/url.hpp"
#include "desktop/page_view.hpp"

namespace orvane_yorn::desktop {
namespace {

const char* media_type(std::string_view path)
{
    static constexpr std::pair<std::string_view, const char*> types[] = {
        {".html", "text/html"},    {".js", "text/javascript"}, {".css", "text/css"},
        {".svg", "image/svg+xml"}, {".png", "image/png"},      {".ico", "image/x-icon"},
        {".wav", "audio/wav"},     {".ini", "text/plain"},     {".json", "application/json"},
    };
    for (auto [ending, type] : types)
        if (path.ends_with(ending))
            return type;
    return "application/octet-stream";
}

void answer(WebKitURISchemeRequest* request, gpointer)
{
    std::optional<Url> url = Url::parse(webkit_uri_scheme_request_get_uri(request));
    const std::string path = url && url->origin() == page_origin ? url_decode(url->path) : "";
    std::optional<std::string> file = asset("/page" + path);
    if (!file)
        file = asset("/resources" + path);

    const std::string_view body = file ? *file : std::string_view();
    g_autoptr(GBytes) bytes = g_bytes_new(body.data(), body.size());
    Ref<GInputStream> stream(g_memory_input_stream_new_from_bytes(bytes));
    Ref<WebKitURISchemeResponse> response(webkit_uri_scheme_response_new(stream, gint64(body.size())));
    webkit_uri_scheme_response_set_status(response, file ? 200 : 404, nullptr);
    webkit_uri_scheme_response_set_content_type(response, media_type(path));
    // fetch() sees the type only as a header.
    SoupMessageHeaders* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
    soup_message_headers_append(headers, "Content-Type", media_type(path));
    webkit_uri_scheme_response_set_http_headers(response, headers);
    webkit_uri_scheme_request_finish_with_response(request, response);
}

} // namespace

void serve_page_files(WebKitWebContext* context)
{
    webkit_web_context_register_uri_scheme(context, page_scheme, answer, nullptr, nullptr);
}

} // namespace orvane_yorn::desktop
