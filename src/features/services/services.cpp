#include "features/services/services.hpp"

#include "base/text.hpp"
#include "base/url.hpp"
#include "features/app.hpp"
#include "features/services/updater.hpp"
#include "platform/build.hpp"
#include "platform/http.hpp"

namespace orvane_yorn::features::services {
namespace {

constexpr char forum_document[] = "forum.json";

Task<Reply> list_servers(Ctx ctx, json)
{
    const Result<std::string> url = platform::service_url(ctx.app->setup.services, "serverList", "/api/servers");
    if (!url)
        co_return fail(url.error());
    co_return co_await platform::http_json(&ctx.app->pool, {.url = *url});
}

// A redirect isn't followed: it could take the password elsewhere.
platform::HttpRequest login_request(App& app, const std::string& url, const json& payload)
{
    FormFields fields = {{"username", text(payload, "username")}, {"password", text(payload, "password")}};
    if (const std::string hwid = text(app.store.ensure_settings(), "hwid"); !hwid.empty())
        fields.insert(fields.end(), {{"device_id", hwid}, {"device", hwid}});
    return {.url = url,
            .method = "POST",
            .headers = {{"Accept", "application/json"}, {"Content-Type", "application/x-www-form-urlencoded"}},
            .body = form_encode(fields),
            .redirects = platform::HttpRequest::Redirects::None};
}

// The forum doesn't always say "success".
bool grants_login(const json& reply)
{
    auto has = [&](const char* key) { return !trim(text(reply, key)).empty(); };
    return boolean(reply, "success", has("auth-key") || has("auth_key") || has("key"));
}

json stored_login(const std::string& username, const json& reply)
{
    const json& id = member(reply, "user_id");
    const bool usable = id.is_number_unsigned() ? id.get<std::uint64_t>() <= INT64_MAX : id.is_number_integer();
    return {{"identity", {{"username", username}, {"userId", usable ? id : json(0)}, {"verified", true}}},
            {"forumData", member(reply, "data")},
            {"forumProof", member(reply, reply.contains("sign") ? "sign" : "signature")},
            {"raw", reply}};
}

Task<Reply> forum_login(Ctx ctx, json payload)
{
    const Result<std::string> url = platform::service_url(ctx.app->setup.services, "forum", "/?web-api/v1/login");
    if (!url)
        co_return fail(url.error());
    Result<platform::HttpResponse> response = co_await platform::http(login_request(*ctx.app, *url, payload));
    if (!response)
        co_return fail(response.error().text);
    const json reply = parse_json(valid_utf8(response->body)).value_or(json());
    if (!response->succeeded() || !grants_login(reply)) {
        const std::string reason = trimmed(text(reply, "error_message"));
        co_return fail(reason.empty() ? "Forum-Login fehlgeschlagen" : reason);
    }
    const json login = stored_login(text(payload, "username"), reply);
    if (Result<> stored = co_await ctx.app->store.write(forum_document, login); !stored)
        co_return fail(stored.error());
    co_return ctx.app->part<ForumAccount>().describe(login);
}

Task<Reply> forum_logout(Ctx ctx, json)
{
    if (Result<> stored = co_await ctx.app->store.write(forum_document, nullptr); !stored)
        co_return fail(stored.error());
    co_return nullptr;
}

} // namespace

json ForumAccount::without_badges(const json& login)
{
    json identity = member(login, "identity");
    identity.update({{"badges", json::array()}, {"isStaff", false}, {"isPremium", false}});
    return identity;
}

const Feature feature = {
    .name = "services",
    .commands =
        {
            {"updater:get-channel", get_channel},
            {"updater:set-channel", set_channel},
            {"updater:refresh", refresh_status},
            {"updater:download", download_update},
            {"updater:install", download_update},
            {"weblist:list-servers", list_servers},
            {"forum:login", forum_login},
            {"forum:logout", forum_logout},
        },
};

} // namespace orvane_yorn::features::services
