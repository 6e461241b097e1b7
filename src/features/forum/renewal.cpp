#include "base/log.hpp"
#include "base/number.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "features/forum/account.hpp"
#include "features/forum/signature.hpp"
#include "platform/build.hpp"
#include "platform/http.hpp"

namespace orvane_yorn::features::forum {
namespace {

using link::ForumIdentity;

constexpr std::int64_t day_ms = 86'400'000;

// When the data was signed; nothing for data that never ages.
std::optional<std::int64_t> signed_at(const std::string& data)
{
    const json parsed = parse_json(data).value_or(json());
    const json& age = member(parsed, "data_age");
    return age.is_string() ? parse_integer(trim(age.get_ref<const std::string&>())) : integer(parsed, "data_age");
}

bool login_is_gone(const json& reply)
{
    const std::string code = text(reply, "code");
    return code == "not_logged_in" || code == "invalid_session"
        || (text(reply, "status") == "ok" && !boolean(reply, "success", true) && member(reply, "code") == 1);
}

Result<ForumIdentity> read_renewal(const json& reply, const std::vector<std::string>& keys)
{
    std::string data = text(reply, "data");
    if (!trim(data).starts_with('{'))
        data = decode_raw(member(reply, "raw"));
    ForumIdentity renewed{data, first_inked({text(reply, "sign"), text(reply, "signature"), text(reply, "proof")})};
    const std::string status = text(reply, "status");
    const bool granted = boolean(reply, "success", true) && (status == "ok" || status == "success");
    if (!granted || renewed.data.empty() || renewed.proof.empty())
        return reply.contains("error_message") ? fail(verbatim(text(reply, "error_message")))
                                               : fail("error.forumNotRenewed");
    if (!verify_signature(keys, renewed.data, renewed.proof))
        return fail("error.forumSignature");
    return renewed;
}

Task<Result<json>> ask_for_renewal(App* app, std::string auth_key)
{
    FormFields fields = {{"auth_key", auth_key}};
    if (const std::string hardware = text(app->store.ensure_settings(), "hwid"); !hardware.empty())
        fields.insert(fields.end(), {{"device_id", hardware}, {"device", hardware}});
    const std::string url =
        CO_TRY(platform::service_url(app->setup.services, "forum", "/?web-api/v1/renew&" + form_encode(fields)));
    const Result<platform::HttpResponse> response =
        co_await platform::http({.url = url,
                                 .headers = {{"Accept", "application/json"}},
                                 .whole_limit = 10s,
                                 .redirects = platform::HttpRequest::Redirects::WithinOrigin});
    if (!response)
        co_return fail(platform::without_id(response.error()));
    if (!response->succeeded())
        co_return fail("error.forumRenewFailed", {{"status", response->status_text()}});
    const std::optional<json> reply = parse_json(valid_utf8(response->body));
    co_return reply ? Result<json>(*reply) : fail(verbatim("the response is not JSON"));
}

json with_renewal(json document, const ForumIdentity& renewed, const std::string& auth_key)
{
    document["forumData"] = renewed.data;
    document["forumProof"] = renewed.proof;
    json& raw = document["raw"];
    if (!raw.is_object())
        raw = json::object();
    raw.erase("raw");
    raw.update({{"auth-key", auth_key},
                {"auth_key", auth_key},
                {"key", auth_key},
                {"data", renewed.data},
                {"sign", renewed.proof}});
    return document;
}

} // namespace

std::vector<std::string> Account::keys() const
{
    if (!app.setup.forum_keys.empty())
        return public_keys(app.setup.forum_keys);
    std::vector<std::string> keys;
    for (const json& key : member(platform::build_record(), "forumKeys"))
        keys.push_back(text(key, bare));
    return keys;
}

bool Account::has_signed(std::string_view text, std::string_view signature) const
{
    return verify_signature(keys(), text, signature);
}

Account::Signed Account::stored_identity()
{
    const json document = app.store.read(login_document);
    const ForumIdentity stored{text(document, "forumData"), text(document, "forumProof")};
    if (stored.data.empty() || stored.proof.empty())
        return {};
    if (keys().empty()) {
        if (!std::exchange(told_of_missing_keys, true))
            log::warn("[forum] this build has no keys of the forum: the forum identity is never used");
        return {};
    }
    if (!has_signed(stored.data, stored.proof))
        return {.is_old = true};
    const std::int64_t age = now_ms() - signed_at(stored.data).value_or(now_ms());
    return {age <= 2 * day_ms ? std::optional(stored) : std::nullopt, age > day_ms};
}

Task<std::optional<ForumIdentity>> Account::fresh_identity()
{
    // Two that renew at once would both get a key, and the forum takes the first one's back.
    const Gate::Pass pass = co_await renewals.enter();
    const Signed stored = stored_identity();
    co_return stored.is_old ? co_await renew(stored.usable) : stored.usable;
}

std::optional<ForumIdentity> Account::identity_for_connection()
{
    const Signed stored = stored_identity();
    if (stored.is_old)
        app.tasks.spawn([](Account* account) -> Task<> { std::ignore = co_await account->fresh_identity(); }(this));
    return stored.usable;
}

Task<std::optional<ForumIdentity>> Account::renew(std::optional<ForumIdentity> still_valid)
{
    auto auth_key = [this] { return login().value_or(Login()).auth_key; };
    const std::string sent = auth_key();
    if (sent.empty()) {
        log::warn("[forum] identity needs a renew but no auth-key is stored");
        co_return still_valid;
    }
    if (Loop::here().now() < next_renewal)
        co_return still_valid;
    const Result<json> reply = co_await ask_for_renewal(&app, sent);
    if (!reply)
        next_renewal = Loop::here().now() + 1min;
    // Meanwhile the user has logged out, or somebody else in.
    if (auth_key() != sent)
        co_return std::nullopt;
    if (reply && login_is_gone(*reply)) {
        if (still_valid) {
            log::warn("[forum] renew says login required; keeping the still valid identity");
            co_return still_valid;
        }
        log::warn("[forum] identity expired and the session is gone: forum login removed");
        app.store.write(login_document, nullptr);
        login_changed();
        co_return std::nullopt;
    }
    const Result<ForumIdentity> renewed = reply ? read_renewal(*reply, keys()) : fail(reply.error());
    if (!renewed) {
        log::warn("[forum] renew failed: {}", i18n::plain(renewed.error()));
        co_return still_valid;
    }
    const std::string key = first_inked({auth_key_in(*reply), sent});
    log::info("[forum] identity renewed");
    app.store.write(login_document, with_renewal(app.store.read(login_document), *renewed, key));
    login_changed();
    co_return *renewed;
}

} // namespace orvane_yorn::features::forum
