#include "resolve/nicknames.hpp"

#include "base/number.hpp"
#include "base/payload.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "platform/http.hpp"

#include <cmath>

namespace orvane_yorn::resolve {
namespace {

const std::string document = "server-nickname-directory.json";
constexpr std::int64_t fresh_for_ms = 70'000;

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
        const std::string host = trimmed(text(item, "host"));
        const double port = number(item, "port").value_or(0);
        const bool is_ip = text(item, "target_type") == "ip" || text(item, "targetType") == "ip";
        if (!key_of(nickname).empty() && !host.empty() && std::isfinite(port) && port > 0)
            kept[key_of(nickname)] = {
                {"host", host}, {"port", saturate(port)}, {"targetType", is_ip ? "ip" : "domain"}};
    }
    return kept;
}

// It goes back to the service in a header, so nothing but visible ASCII stays.
std::string bare_tag(std::string tag)
{
    std::erase_if(tag, [](char c) { return !g_ascii_isprint(c); });
    tag.erase(tag.find_last_not_of('"') + 1);
    return tag.erase(0, tag.find_first_not_of('"'));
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
    const json kept = store.read(document);
    if (!member(kept, "items").is_object())
        return directory_of({}, "", 0, 0);
    return directory_of(kept["items"], text(kept, "etag"), integer(kept, "generatedAt").value_or(0),
                        integer(kept, "fetchedAt").value_or(0));
}

Result<json> read_envelope(const platform::HttpResponse& response)
{
    const std::optional<json> body = parse_json(response.body.empty() ? "{}" : response.body);
    if (!body)
        return fail(fmt::format("Server-Nickname-Directory: ungültige Antwort ({})", response.status));
    if (response.status < 400 && boolean(*body, "ok"))
        return *body;
    for (const char* name : {"error", "message"})
        if (!text(*body, name).empty())
            return fail(text(*body, name));
    return fail(fmt::format("Server-Nickname-Directory-Fehler ({})", response.status));
}

} // namespace

Nicknames::Nicknames(store::Store& store, std::string service_address)
    : store(store)
    , service_address(std::move(service_address))
{
}

Task<std::optional<Target>> Nicknames::find(std::string nickname)
{
    if (directory.is_null())
        directory = load(store);
    if (!look_up(nickname))
        std::ignore = co_await fetch(!directory["items"].empty());
    else if (*integer(directory, "fetchedAt") <= now_ms() - fresh_for_ms)
        tasks.spawn(refresh());
    co_return look_up(nickname);
}

std::optional<Target> Nicknames::look_up(std::string_view nickname) const
{
    const json& item = member(member(directory, "items"), key_of(nickname));
    const std::int64_t port = integer(item, "port").value_or(0);
    if (port < 1 || port > UINT16_MAX)
        return {};
    return Target{text(item, "host"), std::uint16_t(port)};
}

Task<Result<>> Nicknames::fetch(bool force)
{
    constexpr int not_modified = 304;
    if (service_address.empty())
        co_return {};
    platform::HttpRequest request{.url = service_address + "/api/server-nickname.php?action=directory",
                                  .headers = {{"Accept", "application/json"}},
                                  .whole_limit = 4s};
    // A weak tag has lost only its closing quote.
    if (const std::string tag = text(directory, "etag"); !force && !tag.empty())
        request.headers.emplace_back("If-None-Match", (tag.starts_with("W/\"") ? "" : "\"") + tag + "\"");
    const Result<platform::HttpResponse> response = co_await platform::http(request);
    if (!response)
        co_return fail(response.error());
    if (response->status == not_modified) {
        directory["fetchedAt"] = now_ms();
        co_return {};
    }
    const Result<json> body = read_envelope(*response);
    if (!body)
        co_return fail(body.error());
    const std::string tag = text(*body, "etag");
    directory = directory_of(member(*body, "items"), tag.empty() ? response->header("etag") : tag,
                             integer(*body, "generated_at").value_or(now_ms()), now_ms());
    store.write(document, directory);
    co_return {};
}

Task<> Nicknames::refresh()
{
    if (const Result<> fetched = co_await fetch(false); !fetched)
        log::warn("[server-nicknames] directory refresh failed: {}", fetched.error().text);
}

} // namespace orvane_yorn::resolve
