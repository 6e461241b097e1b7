/*
 * Answers nicknames from a directory held in memory, which is loaded from the store on first use
 * and replaced as a whole by each full answer of the service. A known name is answered at once,
 * even from a stale copy, while a refresh runs behind it; an unknown one waits for a fetch.
 * Whatever enters the directory, be it from the store, the service or remember, passes through
 * usable_items, so that keys and fields have one form for look_up.
 */
#include "resolve/nicknames.hpp"

#include "base/number.hpp"
#include "base/payload.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "i18n/i18n.hpp"

#include <cmath>

namespace orvane_yorn::resolve {
namespace {

const std::string document_name = "server-nickname-directory.json";
const Error service_name{"error.serviceNicknames"};
constexpr std::int64_t fresh_for_ms = 70'000;

// Both storing and looking up go through this, so " My Clan " and "my clan" meet in one entry.
std::string key_of(std::string_view nickname)
{
    return lower(trim(nickname));
}

// {"My Clan": {"host": "voice.example", "port": 9987, "target_type": "domain"}, …}
json usable_items(const json& items)
{
    json kept = json::object();
    if (!items.is_object())
        return kept;
    for (const auto& [nickname, item] : items.items()) {
        const std::string host = trimmed(plain_text(item, "host"));
        const double port = number(item, "port").value_or(0);
        // Entries without a name, a host or a port from 1 to 65535 are dropped one by one; the
        // rest of the directory stays usable. Of two names with the same key, the one met later
        // wins.
        if (!key_of(nickname).empty() && !host.empty() && port >= 1 && port < UINT16_MAX + 1)
            kept[key_of(nickname)] = {{"host", host}, {"port", saturate(port)}, {"targetType", target_type(item)}};
    }
    return kept;
}

// "v1" gives v1, W/"v1" stays. It goes back to the service in a header, so nothing but visible ASCII is kept.
std::string bare_tag(std::string tag)
{
    std::erase_if(tag, [](char c) { return !g_ascii_isprint(c); });
    // The size is checked because a lone quote would otherwise count as both the opening and the
    // closing one.
    const bool quoted = tag.size() > 1 && tag.starts_with('"') && tag.ends_with('"');
    return quoted ? tag.substr(1, tag.size() - 2) : tag;
}

std::string tag_header(const std::string& tag)
{
    // Puts back the quotes that bare_tag took off: v1 goes out as "v1", while a weak tag still has
    // its own.
    return tag.starts_with("W/") ? tag : "\"" + tag + "\"";
}

json directory_of(const json& items, std::string tag, std::int64_t generated, std::int64_t fetched)
{
    return {{"version", 3},
            {"etag", bare_tag(std::move(tag))},
            {"generatedAt", generated},
            {"fetchedAt", fetched},
            {"items", usable_items(items)}};
}

json load(const store::Store& store)
{
    const json kept = store.read(document_name);
    // Without usable items the tag is dropped too. Were it kept, the service could answer that
    // nothing changed, and the directory would stay empty.
    if (!member(kept, "items").is_object())
        return directory_of({}, "", 0, 0);
    return directory_of(kept["items"], text(kept, "etag"), integer(kept, "generatedAt").value_or(0),
                        integer(kept, "fetchedAt").value_or(0));
}

// A time in the future comes from a clock that was wrong.
bool is_stale(const json& directory)
{
    const std::int64_t fetched = *integer(directory, "fetchedAt"), now = now_ms();
    // A copy fetched exactly 70 seconds ago is already stale. The time can be read unchecked,
    // since directory_of puts it into every directory.
    return fetched <= now - fresh_for_ms || fetched > now;
}

} // namespace

Nicknames::Nicknames(store::Store& store, std::string service_address)
    : url(service_address.empty() ? "" : service_address + std::string(nicknames_path))
    , store(store)
{
}

json& Nicknames::directory()
{
    if (document.is_null())
        document = load(store);
    return document;
}

const json& Nicknames::look_up(std::string_view nickname)
{
    return member(member(directory(), "items"), key_of(nickname));
}

Task<json> Nicknames::entry(std::string nickname)
{
    // A failed fetch isn't reported here: the name then just stays unknown, and the caller gets
    // null.
    if (look_up(nickname).is_null())
        std::ignore = co_await fetch(!directory()["items"].empty());
    else if (is_stale(directory()))
        refresh_in_background(false);
    // Looked up anew, as the fetch may have replaced the whole document.
    co_return look_up(nickname);
}

Task<std::optional<Target>> Nicknames::find(std::string nickname)
{
    const json found = co_await entry(std::move(nickname));
    const std::int64_t port = integer(found, "port").value_or(0);
    // An unknown name gives null and so port 0, which ends here. The check also keeps the cast
    // below from cutting anything off.
    if (port < 1 || port > UINT16_MAX)
        co_return {};
    co_return Target{text(found, "host"), std::uint16_t(port)};
}

void Nicknames::remember(std::string_view nickname, const json& entry)
{
    json items;
    items[std::string(nickname)] = entry;
    // Replaces an entry of the same key and leaves tag and fetch time alone, so this doesn't make
    // the directory count as fresh.
    directory()["items"].update(usable_items(items));
    store.write(document_name, directory());
}

void Nicknames::refresh_in_background(bool force)
{
    tasks.spawn(refresh(force));
}

Task<Result<>> Nicknames::fetch(bool force)
{
    constexpr int not_modified = 304;
    if (url.empty())
        co_return {};
    platform::HttpRequest request{
        .url = url + "?action=directory", .headers = {{"Accept", "application/json"}}, .whole_limit = 4s};
    // A forced fetch leaves the tag out, so that the service sends the whole directory.
    if (const std::string tag = text(directory(), "etag"); !force && !tag.empty())
        request.headers.emplace_back("If-None-Match", tag_header(tag));
    const Result<platform::HttpResponse> response = co_await platform::http(request);
    if (!response)
        co_return fail(explained(response.error()));
    // Settled before the envelope is read, since such an answer has no body. Only the time in
    // memory moves on; nothing is written to the store.
    if (response->status == not_modified) {
        directory()["fetchedAt"] = now_ms();
        co_return {};
    }
    const json body = CO_TRY(read_envelope(*response));
    // A good status alone isn't enough, the envelope must agree. Up to here the old directory is
    // untouched, so a refusal leaves it in use.
    if (response->status >= 400 || !boolean(body, "ok"))
        co_return fail(refusal_in(body, service_failed(*response)));
    const std::string tag = plain_text(body, "etag");
    const json& generated = member(body, "generated_at");
    // A tag in the body goes before the one in the header. A generation time that is missing, 0 or
    // no integer becomes the present.
    document =
        directory_of(member(body, "items"), tag.empty() ? response->header("etag") : tag,
                     generated.is_number_integer() && generated != 0 ? *integer(generated, bare) : now_ms(), now_ms());
    store.write(document_name, document);
    co_return {};
}

Task<> Nicknames::refresh(bool force)
{
    // Nobody waits for this result, so a failure ends in the log.
    if (const Result<> fetched = co_await fetch(force); !fetched)
        log::warn("[server-nicknames] directory refresh failed: {}", i18n::plain(fetched.error()));
}

std::string target_type(const json& item)
{
    // The service's items spell it target_type, the stored ones targetType. Anything but "ip"
    // counts as a domain.
    return text(item, "target_type") == "ip" || text(item, "targetType") == "ip" ? "ip" : "domain";
}

Result<json> read_envelope(const platform::HttpResponse& response)
{
    std::optional<json> body = parse_json(response.body.empty() ? "{}" : response.body);
    if (!body)
        return fail("error.serviceAnswerInvalid", {{"service", service_name}, {"status", response.status}});
    return std::move(*body);
}

Error refusal_in(const json& envelope, Error otherwise)
{
    // The first text that isn't empty wins, "error" before "message".
    for (const char* name : {"error", "message"})
        if (!text(envelope, name).empty())
            return verbatim(text(envelope, name));
    return otherwise;
}

Error service_failed(const platform::HttpResponse& response)
{
    return {"error.serviceFailed", {{"service", service_name}, {"status", response.status}}};
}

Error explained(const Error& transport_error)
{
    // Only a timeout gets a message of its own, and it keeps the id of the transport error; others
    // pass unchanged.
    if (platform::timed_out(transport_error))
        return {"error.nicknamesSlow", {}, transport_error.id};
    return transport_error;
}

} // namespace orvane_yorn::resolve
