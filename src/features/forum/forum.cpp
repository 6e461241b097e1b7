#include "features/forum/forum.hpp"

#include "base/log.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "features/forum/account.hpp"
#include "platform/build.hpp"
#include "platform/http.hpp"

namespace orvane_yorn::features::forum {
namespace {

constexpr std::size_t most_badges = 8;

Account& account(const Ctx& ctx)
{
    return ctx.app->part<Account>();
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
    return boolean(reply, "success", !auth_key_in(reply).empty());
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

Task<Reply> log_in(Ctx ctx, json payload)
{
    const std::string url = CO_TRY(platform::service_url(ctx.app->setup.services, "forum", "/?web-api/v1/login"));
    Result<platform::HttpResponse> response = co_await platform::http(login_request(*ctx.app, url, payload));
    if (!response || response->status >= 500) {
        log::warn("[forum] login failed: {}", response ? response->status_text() : i18n::plain(response.error()));
        co_return fail("error.forumSilent");
    }
    const json reply = parse_json(valid_utf8(response->body)).value_or(json());
    if (!response->succeeded() || !grants_login(reply)) {
        const std::string reason = trimmed(text(reply, "error_message"));
        co_return fail(reason.empty() ? Error{"error.forumLogin"} : verbatim(reason));
    }
    const json login = stored_login(text(payload, "username"), reply);
    CO_TRY(co_await ctx.app->store.write(login_document, login));
    account(ctx).login_changed();
    co_return account(ctx).identity();
}

Task<Reply> log_out(Ctx ctx)
{
    CO_TRY(co_await ctx.app->store.write(login_document, nullptr));
    account(ctx).login_changed();
    co_return nullptr;
}

Task<Reply> redeem_badge(Ctx ctx, json payload)
{
    const std::string code = trimmed(text(payload, "code"));
    if (code.empty())
        co_return fail("error.missing", {{"detail", "Code fehlt"}});
    co_return co_await account(ctx).act({{"action", "redeem"}, {"code", code}}, true);
}

Task<Reply> equip_badges(Ctx ctx, json payload)
{
    const json& given = member(payload, "badgeIds");
    if (!given.is_array())
        co_return fail("error.missing", {{"detail", "badgeIds fehlt"}});
    const std::vector<std::uint64_t> ids = id_list(payload, "badgeIds", 1, INT64_MAX);
    if (ids.size() != given.size())
        co_return fail("error.invalid", {{"detail", "Ungültige Abzeichen-ID"}});
    if (ids.size() > most_badges)
        co_return fail("error.badgesTooMany");
    co_return co_await account(ctx).act({{"action", "equip"}}, true, std::vector<std::int64_t>(ids.begin(), ids.end()));
}

void start(App& app)
{
    app.directory.hooks.forum_address = platform::service_address(app.setup.services, "forum");
    app.directory.hooks.forum_identity = [&app] { return app.part<Account>().identity_for_connection(); };
    app.part<Account>().watch_login();
}

void on_connected(App& app, Tab& tab)
{
    app.part<Account>().show_badges_on(tab);
}

} // namespace

std::string auth_key(App& app)
{
    return app.part<Account>().login().value_or(Login{}).auth_key;
}

const Commands commands = {
    {"forum:login", log_in},
    {"forum:logout", log_out},
    {"forum:get-identity", [](const Ctx& ctx) { return account(ctx).identity(); }},
    {"forum:get-badges-state", [](const Ctx& ctx) { return account(ctx).badge_state(); }},
    {"forum:verify-payload",
     [](const Ctx& ctx, const json& payload) {
         return account(ctx).has_signed(text(payload, "payload"), text(payload, "signature"));
     }},
    {"forum:sync-badges", [](const Ctx& ctx) { return account(ctx).act({{"action", "sync"}}, false); }},
    {"forum:redeem-badge", redeem_badge},
    {"forum:equip-badges", equip_badges},
};

const Feature feature = {
    .name = "forum",
    .commands = {&commands},
    .start = start,
    .on_connected = on_connected,
};

} // namespace orvane_yorn::features::forum
