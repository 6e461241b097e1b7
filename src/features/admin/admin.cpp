#include "features/admin/admin.hpp"

#include "features/admin/commands.hpp"
#include "features/app.hpp"
#include "link/refusals.hpp"

namespace orvane_yorn::features::admin {
namespace {

bool is_gone(const Error& refusal)
{
    constexpr int no_such_key = 3840;
    return link::is_empty_or_partial(refusal) || link::is_unknown_client(refusal) || refusal.id == no_such_key;
}

} // namespace

Task<Reply> exec(Ctx ctx, std::string name, Result<link::Parameters> parameters, std::string log_line)
{
    const link::Parameters given = CO_TRY(std::move(parameters));
    co_return co_await orvane_yorn::exec(ctx, {std::move(name), given}, std::move(log_line));
}

Task<Reply> remove(Ctx ctx, std::string name, Result<link::Parameters> parameters, std::string log_line)
{
    const link::Parameters given = CO_TRY(std::move(parameters));
    co_return co_await orvane_yorn::exec(ctx, {.name = std::move(name), .parameters = given, .is_harmless = is_gone},
                                         std::move(log_line));
}

CommandHandler sends(std::string name, std::vector<Needed> given, std::string_view log_line)
{
    return [=](Ctx ctx, json payload) { return exec(ctx, name, parameters(payload, given), ctx.app->t(log_line)); };
}

CommandHandler deletes(std::string name, std::vector<Needed> given, std::string_view log_line)
{
    return [=](Ctx ctx, json payload) { return remove(ctx, name, parameters(payload, given), ctx.app->t(log_line)); };
}

Later<Result<Rows>> gather(Ctx ctx, link::Command question)
{
    ctx.errand = nullptr; // it changes nothing, so the form can take back what comes after it
    question.is_harmless = link::is_end_of_list;
    return ctx.ask(std::move(question));
}

Task<Reply> list(Ctx ctx, link::Command question, json (*shape)(const Row&))
{
    const Rows rows = CO_TRY(co_await gather(ctx, std::move(question)));
    co_return list_of(rows, shape);
}

const Feature feature = {
    .name = "admin",
    .commands = {&ban_commands, &ban_client_commands, &complaint_commands, &privilege_key_commands,
                 &temporary_password_commands, &query_login_commands, &client_database_commands,
                 &offline_message_commands, &server_log_commands, &permission_overview_commands,
                 &server_nickname_commands},
    .on_row = on_row,
};

} // namespace orvane_yorn::features::admin
