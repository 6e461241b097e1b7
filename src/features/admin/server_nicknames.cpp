/*
 * Manages the server nicknames of the user's forum account through a web service and looks up
 * where a nickname leads. Listing and changing go through ask_service, which adds the account's
 * key and turns a refusal into an error. Creating and updating share save: it checks the fields,
 * asks the service, remembers the result in the app's nicknames, refreshes those in the background
 * and answers with a new list. Looking up uses the app's nicknames instead of ask_service.
 */
#include "base/text.hpp"
#include "features/admin/commands.hpp"
#include "features/app.hpp"
#include "features/forum/forum.hpp"
#include "platform/build.hpp"

#include <cmath>

// The short names for server addresses that the user's forum account has.
namespace orvane_yorn::features::admin {
namespace {

json entry(const json& item)
{
    // Read as doubles, so the values may be infinite or too large for an integer; saturate turns
    // them into integers only after the checks below. An item that fails a check gives null.
    const double id = number(item, "id").value_or(0), port = number(item, "port").value_or(0);
    const std::string nickname = plain_text(item, "nickname"), host = plain_text(item, "host");
    if (!std::isfinite(id) || !std::isfinite(port) || id <= 0 || port <= 0 || nickname.empty() || host.empty())
        return nullptr;
    json shown = {{"id", saturate(id)},
                  {"nickname", nickname},
                  {"host", host},
                  {"port", saturate(port)},
                  {"targetType", resolve::target_type(item)}};
    // Either spelling is accepted, and the page sees only expiresAt. When both are there,
    // expires_at wins because it is read last.
    for (const char* name : {"expiresAt", "expires_at"})
        if (const auto expiry = opt_text(item, name))
            shown["expiresAt"] = *expiry;
    return shown;
}

json list_result(const json& envelope)
{
    // A value that is missing or no number falls back to the given one, so the page gets max and
    // expiryDays in any case.
    auto whole = [&](const char* name, std::int64_t otherwise) {
        const json& value = member(envelope, name);
        return value.is_number() ? saturate(value.get<double>()) : otherwise;
    };
    const json& items = member(envelope, "items");
    return {{"items", items.is_array() ? list_of(items, entry) : json::array()},
            {"max", whole("max", 5)},
            {"expiryDays", whole("expiry_days", 30)}};
}

// The service's answer when it says yes. The account's key goes to no other address.
Task<Reply> ask_service(Ctx ctx, json request, Error if_it_gives_no_reason)
{
    // Looked up before anything is sent: without a key the request ends here with a hint to log
    // in.
    const std::string key = forum::auth_key(*ctx.app);
    if (key.empty())
        co_return fail("error.nicknamesNeedLogin");
    const std::string url =
        CO_TRY(platform::service_url(ctx.app->setup.services, "nicknames", resolve::nicknames_path));
    // Redirects are not followed because the headers carry the key, and following one could hand
    // it to another address. The 8 seconds limit the whole call.
    const platform::HttpRequest call{.url = url,
                                     .method = "POST",
                                     .headers = {{"Content-Type", "application/json"},
                                                 {"Accept", "application/json"},
                                                 {"X-Forum-Auth", key},
                                                 {"Authorization", "Bearer " + key}},
                                     .body = to_text(request),
                                     .whole_limit = 8s,
                                     .redirects = platform::HttpRequest::Redirects::None};
    const Result<platform::HttpResponse> response = co_await platform::http(call);
    if (!response)
        co_return fail(resolve::explained(response.error()));
    json envelope = CO_TRY(resolve::read_envelope(*response));
    // The envelope's ok decides, not the status. For a refusal, a status of 400 or more replaces
    // the caller's error, and refusal_in receives the result as the fallback for an envelope that
    // gives no reason.
    if (boolean(envelope, "ok"))
        co_return std::move(envelope);
    if (response->status >= 400)
        if_it_gives_no_reason = resolve::service_failed(*response);
    co_return fail(resolve::refusal_in(envelope, if_it_gives_no_reason));
}

// The page's targetType leaves here as target_type, the spelling sent to the service. save also
// hands the same json to remember.
Result<json> target(const json& payload)
{
    const std::string type = text(payload, "targetType"), nickname = text(payload, "nickname"),
                      host = text(payload, "host");
    const std::int64_t port = integer(payload, "port").value_or(0);
    if (type != "domain" && type != "ip")
        return fail("error.invalid", {{"detail", "Ungültiger Zieltyp"}});
    if (nickname.empty() || host.empty() || port <= 0)
        return fail("error.nicknameFieldsMissing");
    return json{{"nickname", nickname}, {"host", host}, {"port", port}, {"target_type", type}};
}

Task<Reply> list_nicknames(Ctx ctx)
{
    const json envelope = CO_TRY(co_await ask_service(ctx, {{"action", "list"}}, {"error.nicknamesNotLoaded"}));
    co_return list_result(envelope);
}

// After a change. When the list doesn't come, the change has been made all the same: the answer is null.
Task<Reply> list_if_possible(Ctx ctx)
{
    co_return (co_await list_nicknames(ctx)).value_or(nullptr);
}

// The new name leads to its server at once, also before the service's directory has it.
Task<Reply> save(Ctx ctx, Result<json> wanted, json action, Error if_it_gives_no_reason)
{
    // A bad payload ends here, before the service is asked. Since wanted is a Result,
    // create_nickname and update_nickname can pass on what target returns without looking at it.
    CO_TRY(wanted);
    action.update(*wanted);
    CO_TRY(co_await ask_service(ctx, action, std::move(if_it_gives_no_reason)));
    // This comes after the service has agreed, so a refused nickname is never remembered.
    ctx.app->nicknames.remember(text(*wanted, "nickname"), *wanted);
    ctx.app->nicknames.refresh_in_background(true);
    co_return co_await list_if_possible(ctx);
}

Result<std::int64_t> nickname_id(const json& payload)
{
    const std::int64_t id = integer(payload, "id").value_or(0);
    if (id <= 0)
        return fail("error.invalid", {{"detail", "Ungültige Server-Nickname-ID"}});
    return id;
}

Task<Reply> create_nickname(Ctx ctx, json payload)
{
    return save(ctx, target(payload), {{"action", "create"}}, {"error.nicknameNotCreated"});
}

Task<Reply> update_nickname(Ctx ctx, json payload)
{
    const std::int64_t id = CO_TRY(nickname_id(payload));
    co_return co_await save(ctx, target(payload), {{"action", "update"}, {"id", id}}, {"error.nicknameNotChanged"});
}

Task<Reply> delete_nickname(Ctx ctx, json payload)
{
    const std::int64_t id = CO_TRY(nickname_id(payload));
    const json action = {{"action", "delete"}, {"id", id}};
    CO_TRY(co_await ask_service(ctx, action, {"error.nicknameNotDeleted"}));
    ctx.app->nicknames.refresh_in_background(true);
    co_return co_await list_if_possible(ctx);
}

Task<Reply> resolve_nickname(Ctx ctx, json payload)
{
    const std::string nickname = trimmed(text(payload, "nickname"));
    if (nickname.empty())
        co_return fail("error.missing", {{"detail", "Server-Nickname fehlt"}});
    // Null means that the nickname is unknown. Otherwise the answer carries the name as it was
    // asked for, trimmed, whatever the entry itself holds.
    json found = co_await ctx.app->nicknames.entry(nickname);
    if (found.is_null())
        co_return fail("error.serverNicknameUnknown", {{"name", nickname}});
    found["nickname"] = nickname;
    co_return found;
}

} // namespace

const Commands server_nickname_commands = {
    {"server-nicknames:list", list_nicknames},      {"server-nicknames:create", create_nickname},
    {"server-nicknames:update", update_nickname},   {"server-nicknames:delete", delete_nickname},
    {"server-nicknames:resolve", resolve_nickname},
};

} // namespace orvane_yorn::features::admin
