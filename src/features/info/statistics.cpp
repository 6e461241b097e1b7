/*
 * Answers the page's requests for the connection figures of the server and of single clients. Each
 * request runs under a key made of tab and subject, and first looks at the record kept in
 * `TabInfo`. Only when that is missing or too old is the server asked, and the new record is
 * stored with its time for the next request. For a client, an older record or a partial one stands
 * in when no figures come.
 */
#include "features/info/model/statistics.hpp"
#include "features/coalesced.hpp"
#include "features/info/commands.hpp"
#include "features/info/model/values.hpp"
#include "features/info/queries.hpp"
#include "features/info/state.hpp"
#include "link/refusals.hpp"
#include "session/people.hpp"
#include "session/texts.hpp"

namespace orvane_yorn::features::info {
namespace {

constexpr std::int64_t whole_server = 0;

// Windows ask every two seconds, and a silent server takes longer.
Task<Reply> one_at_a_time(const Ctx& ctx, std::int64_t subject, Task<Reply> request)
{
    // On a tab with id 3 the server's key is "statistics|3|0" and that of client 12
    // "statistics|3|12". They can't clash, as client ids of 0 and below are turned away before.
    return coalesced(ctx.app, fmt::format("statistics|{}|{}", ctx.tab->id, subject), std::move(request));
}

bool is_younger(const TabInfo::Answer& answer, Loop::Time age)
{
    return Loop::here().now() - answer.made < age;
}

Task<Reply> ask_server_connection(TabRef tab)
{
    TabInfo& info = tab->part<TabInfo>();
    if (info.server_connection && is_younger(*info.server_connection, 1s))
        co_return info.server_connection->record;
    // Without the mark the uptime may be unknown, so the variables are asked for first. A failure
    // here only leaves gaps in the record and doesn't stop the figures.
    if (!tab->uptime_mark)
        std::ignore = co_await refresh_server_variables(*tab, 3s);
    const Rows figures = CO_TRY(co_await server_figures(*tab));

    // Read after the waits, so that variables which arrived during them count.
    const std::string& platform = arg(info.variables, "virtualserver_platform");
    const std::optional<std::int64_t> uptime = tab->server_uptime_seconds();
    json record = model::server_connection_info(figures.empty() ? Row() : figures.front());
    record.update({{"address", tab->address},
                   {"name", tab->server_name.empty() ? tab->label : tab->server_name},
                   {"platform", model::or_unknown(platform.empty() ? tab->server_platform : platform)},
                   {"uptime", uptime ? session::uptime_text(*uptime) : model::unknown},
                   {"version", tab->server_version}});
    info.server_connection = {Loop::here().now(), record};
    co_return record;
}

Task<Reply> ask_client_connection(TabRef tab, std::int64_t id)
{
    TabInfo& info = tab->part<TabInfo>();
    json last;
    if (auto kept = info.client_connections.find(id); kept != info.client_connections.end()) {
        last = kept->second.record;
        // With a request every two seconds, a record made at 0 s still serves the one at 2 s; the
        // one at 4 s asks again.
        if (is_younger(kept->second, 2500ms))
            co_return last;
    }
    // A copy from before the wait: it is compared with whoever has the id afterwards.
    const Row client = tab->clients[id];
    if (client.empty()) {
        info.client_connections.erase(id);
        co_return nullptr;
    }
    const Result<Rows> answer = co_await connection_figures(*tab, id, 5s);
    const Row figures = merge_rows(answer.value_or(Rows()));
    if (arg(tab->clients[id], "client_unique_identifier") != arg(client, "client_unique_identifier"))
        co_return nullptr; // somebody else has the id now
    if (model::has_connection_stats(figures)) {
        const json record = model::client_connection_info(figures, client, info.variables);
        info.client_connections[id] = {Loop::here().now(), record};
        co_return record;
    }
    // After a timeout the last record is returned, or null if there is none. After a refusal or an
    // answer without statistics, a partial record is made when there is no last one.
    const bool timed_out = !answer && link::is_unanswered(answer.error());
    co_return timed_out || !last.is_null() ? last : model::partial_client_connection_info(client, info.variables);
}

Task<Reply> get_server_connection_info(Ctx ctx, json)
{
    CO_TRY(ctx.connected_tab());
    co_return co_await one_at_a_time(ctx, whole_server, ask_server_connection(ctx.tab));
}

Task<Reply> get_client_connection_info(Ctx ctx, json payload)
{
    if (!ctx.connected_tab())
        co_return nullptr;
    const session::Person person = {.client_id = integer(payload, "clientId").value_or(0),
                                    .unique_id = text(payload, "uniqueId")};
    const std::int64_t id = session::client_now(*ctx.tab, person).value_or(0);
    if (id <= 0)
        co_return nullptr;
    co_return co_await one_at_a_time(ctx, id, ask_client_connection(ctx.tab, id));
}

} // namespace

const Commands statistics_commands = {
    {"connection:get-server-connection-info", get_server_connection_info},
    {"connection:get-client-connection-info", get_client_connection_info},
};

} // namespace orvane_yorn::features::info
