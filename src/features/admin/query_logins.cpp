/*
 * Lists, creates and deletes query logins. Creating takes up to two tries: create first asks for a
 * login without naming an owner and then, if that isn't permitted, for one of the own client, both
 * times through password_of_new. A missing permission is reworded by explained to fit the action
 * that was refused.
 */
#include "base/text.hpp"
#include "features/admin/commands.hpp"
#include "features/app.hpp"
#include "features/permissions/permissions.hpp"
#include "link/refusals.hpp"

namespace orvane_yorn::features::admin {
namespace {

json query_login(const Row& row)
{
    const std::string& name = either(row, "client_login_name", "username");
    if (name.empty())
        return nullptr;
    json entry = {{"username", name}};
    add_known(entry,
              {{"uniqueId", arg(row, "client_unique_identifier")}, {"boundedServer", num(row, "client_bound_server")}});
    return entry;
}

Task<Result<std::string>> password_of_new(Ctx ctx, link::Parameters login)
{
    const Rows rows =
        CO_TRY(co_await ctx.ask({"querycreate", std::move(login), {"querycreate", "notifyquerycreated"}}));
    // The first row with a password wins. An accepted command whose rows hold none still counts as
    // a failure, since the password is what the caller is after.
    for (const Row& row : rows)
        if (const std::string& password = arg(row, "client_login_password"); !password.empty())
            co_return password;
    co_return fail("queryManage.error.noPassword");
}

// Who may not create any login may still create an own one.
Task<Result<std::string>> create(Ctx ctx, std::string name)
{
    link::Parameters login = {{"client_login_name", name}};
    // Only a missing permission leads to the second try; a taken name, for example, is returned at
    // once.
    const Result<std::string> any = co_await password_of_new(ctx, login);
    if (any || !link::lacks_permission(any.error()))
        co_return any;
    // When the own database id can't be found out, the first refusal is returned, not the failed
    // lookup.
    const auto own_id = co_await permissions::client_database_id(ctx.tab, ctx.tab->own_client_id, "");
    if (!own_id)
        co_return any;
    login.emplace_back("cldbid", *own_id);
    const Result<std::string> own = co_await password_of_new(ctx, login);
    // Of two refusals by the server, the missing permission tells more.
    const bool server_refused = !own && own.error().id != 0;
    co_return server_refused ? any : own;
}

// Only a missing permission is reworded. The id goes along, and the server's own wording goes to
// the log, since the page no longer gets it.
Error explained(const Error& error, TextKey when_denied)
{
    if (!link::lacks_permission(error))
        return error;
    log::warn("[query] denied by server: {}", i18n::plain(error));
    return {when_denied, {}, error.id};
}

Task<Reply> list_logins(Ctx ctx)
{
    Reply logins = co_await list(ctx, {"querylist"}, query_login);
    co_return logins ? logins : Reply(fail(explained(logins.error(), "queryManage.error.listPermission")));
}

Task<Reply> create_login(Ctx ctx, json payload)
{
    const std::string name = trimmed(text(payload, "username"));
    // Counted in characters after trimming: 3 to 64 pass, while two letters with blanks around
    // them fail.
    if (const std::size_t length = count_chars(name); length < 3 || length > 64)
        co_return fail("queryManage.invalidUsername");
    CO_TRY(ctx.connected_tab());
    const Result<std::string> password = co_await create(ctx, name);
    if (!password && link::is_taken_login(password.error()))
        co_return fail("queryManage.error.alreadyExists", {{"name", name}}, password.error().id);
    if (!password)
        co_return fail(explained(password.error(), "queryManage.error.createPermission"));
    ctx.tab->log(ctx.app->t("event.queryLoginCreated", {{"name", name}}));
    co_return json{{"username", name}, {"password", *password}};
}

Task<Reply> delete_login(Ctx ctx, json payload)
{
    Reply deleted =
        co_await remove(ctx, "querydelete", parameters(payload, {{"username", filled, "client_login_name"}}),
                        ctx.app->t("event.queryLoginDeleted", {{"name", text(payload, "username")}}));
    co_return deleted ? deleted : Reply(fail(explained(deleted.error(), "queryManage.error.deletePermission")));
}

} // namespace

const Commands query_login_commands = {
    {"connection:list-queries", list_logins},
    {"connection:create-query", create_login},
    {"connection:delete-query", delete_login},
};

} // namespace orvane_yorn::features::admin
