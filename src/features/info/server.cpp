#include "features/info/model/server.hpp"
#include "features/info/commands.hpp"
#include "features/info/queries.hpp"
#include "features/info/state.hpp"
#include "session/directory.hpp"
#include "session/server.hpp"

namespace orvane_yorn::features::info {
namespace {

Task<Reply> get_editable_server_properties(Ctx ctx, json)
{
    if (!ctx.connected_tab())
        co_return nullptr;
    // A server tells this one only when it is asked for all its variables. Until it has told them there is nothing to
    // edit: what servers usually have would pass for its settings.
    if (!ctx.tab->part<TabInfo>().variables.contains("virtualserver_antiflood_points_tick_reduce"))
        CO_TRY(co_await refresh_server_variables(*ctx.tab, link::usual_patience));
    co_return model::editable_server_properties(ctx.tab->part<TabInfo>().variables, ctx.tab->server_name);
}

Task<Reply> edit_server(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    const link::Parameters parameters = CO_TRY(model::server_edit_params(payload));
    if (const Result<Rows> answer = co_await ctx.ask({"serveredit", parameters}); !answer)
        co_return fail("error.serverEditFailed", {{"error", answer.error()}}, answer.error().id);

    Tab& tab = *ctx.tab;
    const Row sent(parameters.begin(), parameters.end());
    patch_server_props(tab, sent);
    session::note_server_patch(tab, sent);
    tab.snapshot();
    tab.log(tab.t("event.serverSaved"));
    tab.directory.emit_connection_list();
    co_return nullptr;
}

} // namespace

const Commands server_commands = {
    {"connection:get-editable-server-properties", get_editable_server_properties},
    {"connection:edit-server", edit_server},
};

} // namespace orvane_yorn::features::info
