#include "features/admin/admin.hpp"

#include "features/admin/commands.hpp"
#include "link/refusals.hpp"

namespace orvane_yorn::features::admin {
namespace {

bool is_gone(const Error& refusal)
{
    constexpr int no_such_client = 512, no_such_key = 3840;
    return link::is_empty_or_partial(refusal) || refusal.id == no_such_client || refusal.id == no_such_key;
}

} // namespace

Task<Reply> exec(Ctx ctx, std::string name, Result<link::Parameters> parameters, std::string log_line)
{
    if (!parameters)
        co_return fail(parameters.error());
    co_return co_await orvane_yorn::exec(ctx, {std::move(name), std::move(*parameters)}, std::move(log_line));
}

Task<Reply> remove(Ctx ctx, std::string name, Result<link::Parameters> parameters, std::string log_line)
{
    if (!parameters)
        co_return fail(parameters.error());
    co_return co_await orvane_yorn::exec(
        ctx, {.name = std::move(name), .parameters = std::move(*parameters), .is_harmless = is_gone},
        std::move(log_line));
}

Task<Result<Rows>> gather(Ctx ctx, link::Command question, std::vector<std::string> identity)
{
    question.is_harmless = link::is_end_of_list;
    co_return co_await ctx.collect(std::move(question), {.identity = std::move(identity)});
}

json shaped(const Rows& rows, json (*shape)(const Row&))
{
    json entries = json::array();
    for (const Row& row : rows)
        if (json entry = shape(row); !entry.is_null())
            entries.push_back(std::move(entry));
    return entries;
}

Task<Reply> list(Ctx ctx, link::Command question, json (*shape)(const Row&), std::vector<std::string> identity)
{
    const Rows rows = CO_TRY(co_await gather(ctx, std::move(question), std::move(identity)));
    co_return shaped(rows, shape);
}

const Feature feature = {
    .name = "admin",
    .commands =
        {
            {"connection:list-bans", list_bans},
            {"connection:list-ban-triggers", list_ban_triggers},
            {"connection:add-ban", add_ban},
            {"connection:edit-ban", edit_ban},
            {"connection:delete-ban", delete_ban},
            {"connection:ban-client", ban_client},
            {"connection:list-complaints", list_complaints},
            {"connection:add-complaint", add_complaint},
            {"connection:delete-complaint", delete_complaint},
            {"connection:delete-complaints", delete_complaints},
            {"connection:list-privilege-keys", list_keys},
            {"connection:get-privilege-key-actions", list_key_actions},
            {"connection:create-privilege-key", create_key},
            {"connection:edit-privilege-key", edit_key},
            {"connection:delete-privilege-key", delete_key},
            {"connection:use-privilege-key", use_key},
            {"connection:list-temporary-server-passwords", list_passwords},
            {"connection:create-temporary-server-password", create_password},
            {"connection:delete-temporary-server-password", delete_password},
            {"connection:list-queries", list_logins},
            {"connection:create-query", create_login},
            {"connection:delete-query", delete_login},
            {"connection:list-client-db", list_client_db},
            {"connection:find-client-db", find_client_db},
            {"connection:get-client-db-info", get_client_db_info},
            {"connection:delete-client-db", delete_client_db},
            {"connection:list-offline-messages", list_messages},
            {"connection:get-offline-message", get_message},
            {"connection:send-offline-message", send_message},
            {"connection:delete-offline-message", delete_message},
            {"connection:view-server-log", view_server_log},
            {"connection:get-permission-overview", get_permission_overview},
            {"server-nicknames:list", list_nicknames},
            {"server-nicknames:create", create_nickname},
            {"server-nicknames:update", update_nickname},
            {"server-nicknames:delete", delete_nickname},
            {"server-nicknames:resolve", resolve_nickname},
        },
    .on_row = on_row,
};

} // namespace orvane_yorn::features::admin
