/*
 * Gives command handlers their common replies and their way to a server. Ctx::ask turns a call
 * down when its tab isn't connected or its errand was taken back; otherwise it hooks the errand
 * into the command, sends it and lets the errand follow the answer.
 */
#include "features/feature.hpp"

#include "base/text.hpp"
#include "features/app.hpp"
#include "features/errand.hpp"
#include "session/own_state.hpp"

namespace orvane_yorn {

json ok()
{
    return {{"ok", true}};
}

std::unexpected<Error> not_connected()
{
    return fail("error.noServer");
}

std::unexpected<Error> invalid_value(std::string_view member_name)
{
    return fail("error.invalid", {{"detail", fmt::format("Ungültiger Wert: {}", member_name)}});
}

Result<> is_still(const json& payload, std::string_view name_now)
{
    // A payload without "seen" is compared with the present name itself and so passes.
    const std::string seen = opt_text(payload, "seen").value_or(std::string(name_now));
    if (trim(seen) == trim(name_now))
        return {};
    return fail("error.anotherByNow", {{"name", seen}, {"now", name_now}});
}

Result<TabRef> Ctx::connected_tab() const
{
    if (!tab || !tab->connected())
        return not_connected();
    return tab;
}

Later<Result<Rows>> Ctx::ask(link::Command command, Loop::Time patience) const
{
    if (!connected_tab())
        return Later<Result<Rows>>(not_connected());
    if (errand && errand->is_taken_back())
        return Later<Result<Rows>>(fail(verbatim("taken-back")));
    // Before the command is moved away below, since this sets hooks on the command itself.
    if (errand)
        errand->take_in(command);
    // For example, "clientlist" gathers "clientlist" and "notifyclientlist".
    if (command.gather.empty())
        command.gather = {command.name, "notify" + command.name};
    Later<Result<Rows>> answer = command.name == "clientupdate" ? session::update_self(*tab, std::move(command))
                                                                : tab->ask(std::move(command), patience);
    if (errand)
        errand->follow(answer);
    return answer;
}

void Ctx::emit(std::string channel, const json& argument) const
{
    app->emit(std::move(channel), argument);
}

Task<Reply> exec(Ctx ctx, link::Command command, std::string log_line)
{
    CO_TRY(co_await ctx.ask(command));
    if (!log_line.empty())
        ctx.tab->log(std::move(log_line));
    co_return nullptr;
}

} // namespace orvane_yorn
