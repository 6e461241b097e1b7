/*
 * Answers the chat's request for a link preview. The address is parsed and its scheme checked,
 * then an answer younger than thirty minutes is given from memory. Otherwise the page is fetched
 * hop by hop, with scheme and host tested before each request, and its HTML is read on the pool.
 * The outcome is remembered under the trimmed address, null included, so a page without a preview
 * is not asked again for a while either.
 */
#include "base/text.hpp"
#include "features/content/commands.hpp"
#include "features/content/link_preview.hpp"
#include "platform/http.hpp"
#include "platform/public_address.hpp"
#include "resolve/resolve.hpp"

namespace orvane_yorn::features::content {
namespace {

// Counts the first request too: a page may lie behind four redirects, while a fifth answer that
// redirects again ends with no preview.
constexpr int most_requests = 5;
constexpr std::size_t enough_bytes = 512 << 10; // of a page, whose head is all that counts
constexpr Loop::Time remembered_for = 30min;
constexpr std::size_t most_remembered = 300;

// Answers by the address as the page gave it; null for what has no preview.
struct Remembered {
    struct Answer {
        Loop::Time at;
        json preview;
    };
    std::map<std::string, Answer> answers;

    // A full store first loses its old answers, and all of them if that made no room. With 300
    // answers of which 10 are old, 291 remain after adding; with none old, only the new one.
    void add(const std::string& url, const json& preview)
    {
        auto is_old = [](const auto& entry) { return Loop::here().now() - entry.second.at >= remembered_for; };
        if (answers.size() >= most_remembered)
            std::erase_if(answers, is_old);
        if (answers.size() >= most_remembered)
            answers.clear();
        answers[url] = {Loop::here().now(), preview};
    }
};

bool is_web_address(const Url& url)
{
    return url.scheme == "http" || url.scheme == "https";
}

// Asked twice by `fetch`: on the head, to decide whether the body is wanted, and on the whole
// answer. A missing content type passes, another type than HTML does not.
bool is_readable(const platform::HttpResponse& head)
{
    const auto type = std::ranges::find(head.headers, "content-type", &platform::Headers::value_type::first);
    return head.succeeded() && (type == head.headers.end() || type->second.contains("html"));
}

// A chat's link must not send requests into the user's own network: not for the page, not after a redirect, and not
// for the picture, which the web view loads by itself.
Task<bool> is_public(App* app, Url url)
{
    std::string host = url.host.value_or("");
    // An IPv6 host stands in brackets in a URL, and the lookup needs it bare: "[::1]" becomes
    // "::1".
    if (host.starts_with('['))
        host = host.substr(1, host.size() - 2);
    const std::vector<std::string> addresses = co_await resolve::system_host(host);
    // `all_of` holds for an empty list, so a host without addresses has to be refused separately.
    // One address that is not public refuses the whole host.
    co_return !addresses.empty()
        && std::ranges::all_of(addresses, [&](auto& ip) { return platform::is_public(app->setup.services, ip); });
}

struct Found {
    std::string html;
    Url page;
};

Task<std::optional<Found>> fetch(App* app, Url url)
{
    for (int requests = 0; requests < most_requests; ++requests) {
        if (!is_web_address(url) || !co_await is_public(app, url))
            break;
        // Redirects are left to this loop, since a client that followed them itself would skip the
        // test above for the next address.
        platform::HttpRequest request{
            .url = url.text(),
            .headers = {{"User-Agent", "Mozilla/5.0 (compatible; OrvaneYorn-LinkPreview/1.0)"},
                        {"Accept", "text/html,application/xhtml+xml"},
                        {"Accept-Language", "de,en;q=0.8"}},
            .whole_limit = 7s,
            .most_bytes = enough_bytes - 1,
            .keep_part = true,
            .redirects = platform::HttpRequest::Redirects::None,
            .may_connect = platform::public_only(app->setup.services),
            .wants_body = is_readable};
        Result<platform::HttpResponse> response = co_await platform::http(std::move(request));
        if (!response)
            break;
        if (response->status < 300 || response->status > 399)
            co_return is_readable(*response) ? std::optional(Found{std::move(response->body), url}) : std::nullopt;
        // A location may be relative, so it is resolved against the address that sent it.
        const std::string location = response->header("location");
        const std::optional<Url> next = location.empty() ? std::nullopt : url.resolve(location);
        if (!next)
            break;
        url = *next;
    }
    co_return {};
}

// Null when there is nothing to show.
Task<json> preview_of(App* app, Url url)
{
    const std::optional<Found> found = co_await fetch(app, std::move(url));
    if (!found)
        co_return nullptr;
    auto read = [found] { return read_preview(valid_utf8(found->html), found->page); };
    LinkPreview preview = co_await on(app->pool, read);
    // A site name alone is not worth a preview.
    if (preview.title.empty() && preview.description.empty() && preview.image.empty())
        co_return nullptr;
    if (const auto image = Url::parse(preview.image); !image || !co_await is_public(app, *image))
        preview.image.clear();
    co_return json{{"url", found->page.text()},
                   {"title", preview.title},
                   {"description", preview.description},
                   {"image", preview.image},
                   {"siteName", preview.site_name}};
}

Task<Reply> get_link_preview(Ctx ctx, json payload)
{
    const std::string address = trimmed(id_text(payload, "url"));
    const std::optional<Url> url = Url::parse(address);
    if (!url)
        co_return fail("error.invalid", {{"detail", "Ungültige URL"}});
    if (!is_web_address(*url))
        co_return fail("error.linkNotWeb");
    auto& answers = ctx.app->part<Remembered>().answers;
    if (const auto known = answers.find(address);
        known != answers.end() && Loop::here().now() - known->second.at < remembered_for)
        co_return known->second.preview;
    const json preview = co_await preview_of(ctx.app, *url);
    ctx.app->part<Remembered>().add(address, preview);
    co_return preview;
}

} // namespace

const Commands preview_commands = {{"chat:get-link-preview", get_link_preview}};

} // namespace orvane_yorn::features::content
