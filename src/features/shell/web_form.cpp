/*
 * Sends a report through a web form and judges from the returned page whether it was taken.
 * submit() first loads the page for its cookies and its CSRF token, then posts both with the
 * fields and attachments as one multipart body. A redirect is followed by hand, once and within
 * the same origin. outcome() then searches the last page for known boxes and phrases, as the
 * status alone doesn't tell success.
 */
#include "features/shell/web_form.hpp"

#include "base/glib.hpp"
#include "base/pattern.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "platform/http.hpp"

namespace orvane_yorn::features::shell {
namespace {

using platform::HttpResponse;

const std::pair<std::string, std::string> accept{"Accept", "text/html"},
    user_agent{"User-Agent", "OrvaneYorn-CrashReporter/1.0"};

Task<Result<HttpResponse>> exchange(std::string url, platform::Headers headers, std::string body = "")
{
    // An empty body makes it a GET. Redirects are left to submit(), which needs the cookies of the
    // redirecting answer and checks where it leads. Connecting and silence are limited to 30
    // seconds each, and 4 << 20 bytes are 4 MiB.
    return platform::http({.url = std::move(url),
                           .method = body.empty() ? "GET" : "POST",
                           .headers = std::move(headers),
                           .body = std::move(body),
                           .whole_limit = {},
                           .connect_limit = 30s,
                           .silence_limit = 30s,
                           .most_bytes = 4 << 20,
                           .redirects = platform::HttpRequest::Redirects::None});
}

// Blanks and tabs pass, while line breaks and bytes beyond ASCII don't, as these values go back
// out in a header or an address. An empty value passes too.
bool is_visible_ascii(std::string_view value)
{
    return std::ranges::all_of(value, [](char letter) { return g_ascii_isprint(letter) || letter == '\t'; });
}

std::string set_cookies(const HttpResponse& response)
{
    std::vector<std::string> cookies;
    // The name is compared exactly, so it has to arrive in lower case. Of "sid=abc; Path=/;
    // HttpOnly" just "sid=abc" is kept, since the attributes are not sent back.
    for (const auto& [name, value] : response.headers)
        if (name == "set-cookie" && is_visible_ascii(value))
            cookies.push_back(trimmed(value.substr(0, value.find(';'))));
    // An empty entry would leave a stray "; " in the joined header.
    std::erase(cookies, "");
    return join(cookies, "; ");
}

// The pattern must have a group of its own, as found[1] is read whenever it matches. The copy lets
// the result outlive the text searched.
std::optional<std::string> first_group(const Pattern& pattern, std::string_view text)
{
    const Pattern::Groups found = pattern.find(text);
    return found.empty() ? std::nullopt : std::optional(std::string(found[1]));
}

std::string html_of(const HttpResponse& response)
{
    // From a type like text/html; charset="iso-8859-1" this takes iso-8859-1. Without one, UTF-8
    // is assumed.
    const auto charset = first_group(Pattern(R"((?i)charset="?([\w-]+))"), response.header("content-type"));
    const std::string converted = take_text(g_convert(response.body.data(), std::ssize(response.body), "UTF-8",
                                                      charset.value_or("UTF-8").c_str(), nullptr, nullptr, nullptr));
    // Where the conversion yields nothing, as with an unknown charset, the body is used as it
    // came.
    return valid_utf8(converted.empty() ? response.body : converted);
}

std::string build_multipart(const std::string& boundary, const FormFields& fields,
                            const std::vector<Attachment>& attachments)
{
    const std::string opening = "--" + boundary + "\r\nContent-Disposition: form-data; name=";
    std::string body;
    for (const auto& [name, value] : fields)
        body += fmt::format("{}\"{}\"\r\n\r\n{}\r\n", opening, name, value);
    for (const Attachment& attachment : attachments) {
        std::string name = attachment.name;
        // A quote would end the quoted file name, and a line break the header: a"b.log becomes
        // a_b.log.
        std::ranges::replace_if(name, [](char letter) { return letter == '"' || g_ascii_iscntrl(letter); }, '_');
        const bool is_text = name.ends_with(".log") || name.ends_with(".txt");
        body += fmt::format("{}\"log_files[]\"; filename=\"{}\"\r\nContent-Type: {}\r\n\r\n", opening, name,
                            is_text ? "text/plain" : "application/octet-stream");
        body.append(attachment.content).append("\r\n");
    }
    // The two dashes at the end close the whole body. It is thus never empty, even without fields
    // and files, and exchange() sends it as a POST.
    return body.append("--" + boundary + "--\r\n");
}

// Finds the first div whose class is exactly `kind`, up to the next closing div, and drops the
// tags in it. `kind` goes into the pattern as it is, so it must not hold characters with a meaning
// there.
std::optional<std::string> extract_flash(const std::string& html, std::string_view kind)
{
    auto box = first_group(Pattern(fmt::format(R"((?is)<div class="{}"[^>]*>(.*?)</div>)", kind)), html);
    if (box && Pattern("<[^>]+>").replace_all(*box, [](const auto&) { return ""; }))
        return trimmed(*box);
    return box;
}

// The order of the tests decides. An error box wins over everything, even with status 200; then
// come the success box and the known phrases. Loose words count last, and just below status 400 on
// a page that doesn't mention "fr-error".
json outcome(const HttpResponse& response, const json& files)
{
    const std::string html = html_of(response), lowered = lower(html);
    auto accepted = [&](json message) { return json{{"files", files}, {"message", message}, {"ok", true}}; };
    if (auto complaint = extract_flash(html, "fr-error"))
        return {{"error", "server"}, {"message", *complaint}, {"ok", false}};
    if (auto thanks = extract_flash(html, "fr-success"))
        return accepted(*thanks);
    if (Pattern("(?i)bug_success_title|bug-success|Danke, ist raus|Report is in|ist bei uns angekommen").matches(html))
        return accepted(trimmed(first_group(Pattern("(?i)>([^<]*Danke[^<]*)<"), html).value_or("Report submitted")));
    // An error page may well say that something "could not be submitted".
    if (response.status < 400 && !lowered.contains("fr-error")
        && Pattern("danke|thank you|erfolgreich|submitted").matches(lowered))
        return accepted(nullptr);
    // Nothing was recognised, so the status is all there is to tell: 500 gives "HTTP 500".
    return {{"error", "unknown"}, {"message", fmt::format("HTTP {}", response.status)}, {"ok", false}};
}

// The session's cookies go to no other site.
std::optional<Url> result_page(const HttpResponse& posted)
{
    const std::string location = posted.header("location");
    const std::optional<Url> form = Url::parse(posted.url);
    if (posted.status / 100 != 3 || location.empty() || !is_visible_ascii(location) || !form)
        return {};
    // The location may be relative, so it is resolved against the address that answered. If it
    // leads to another origin, no page is returned, and submit() judges the redirecting answer
    // itself.
    std::optional<Url> next = form->resolve(location);
    return next && next->origin() == form->origin() ? next : std::nullopt;
}

} // namespace

Task<Result<json>> submit(std::string page, FormFields fields, std::vector<Attachment> attachments)
{
    const HttpResponse form = CO_TRY(co_await exchange(page, {accept, user_agent}));
    const std::string cookies = set_cookies(form);
    const auto token = first_group(Pattern(R"((?i)name=["']csrf_token["']\s+value=["']([^"']+)["'])"), html_of(form));
    // Without both, nothing is posted.
    if (!token || cookies.empty())
        co_return json{{"error", "csrf_failed"}, {"ok", false}};

    // The site takes whoever fills in "website" for a robot.
    fields.insert(fields.begin(), {{"csrf_token", *token}, {"website", ""}});
    // The header and the body must name the same boundary, so it is made once for both.
    const std::string boundary = fmt::format("----DVKBugReport{:x}", now_ms());
    Result<HttpResponse> answer = co_await exchange(page,
                                                    {accept,
                                                     {"Content-Type", "multipart/form-data; boundary=" + boundary},
                                                     {"Cookie", cookies},
                                                     user_agent,
                                                     {"Referer", page}},
                                                    build_multipart(boundary, fields, attachments));
    // A failed post skips this and is returned by CO_TRY below. A second redirect isn't followed.
    if (std::optional<Url> next = answer ? result_page(*answer) : std::nullopt) {
        // Cookies set by the redirecting answer replace the first ones as a whole; they are not
        // merged. Without new ones the first go along again.
        const std::string newer = set_cookies(*answer);
        answer = co_await exchange(next->text(), {accept, {"Cookie", newer.empty() ? cookies : newer}, user_agent});
    }
    const HttpResponse last = CO_TRY(std::move(answer));
    co_return outcome(last, list_of(attachments, &Attachment::name));
}

} // namespace orvane_yorn::features::shell
