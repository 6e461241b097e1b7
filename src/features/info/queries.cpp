#include "features/info/queries.hpp"

#include "features/info/state.hpp"
#include "link/refusals.hpp"
#include "session/server.hpp"
#include "session/watch.hpp"

namespace orvane_yorn::features::info {
namespace {

using session::collect;
using session::ended;
using session::merge_rows;
using session::watch;
using session::Watch;

// A server may have to ask the client before it has the figures, and close its answer first: "ok" without figures means
// that they are on their way.
constexpr Loop::Time late_figures = 1s;
constexpr Loop::Time late_description = 800ms;

Task<> linger(std::shared_ptr<Watch> watch, Loop::Time time)
{
    if (watch->rows.empty())
        co_await ended(watch, time);
}

// A row that names nobody is about the one who was asked for.
bool is_about(const Row& row, std::string_view id_property, std::int64_t id)
{
    const std::int64_t named = num(row, id_property);
    return named == id || (id_property == "clid" ? named == 0 : !row.contains(id_property));
}

Task<Result<Row>> merged(Task<Result<Rows>> answer, std::string_view id_property, std::int64_t id)
{
    Rows rows = CO_TRY(co_await answer);
    std::erase_if(rows, [&](const Row& row) { return !is_about(row, id_property, id); });
    co_return merge_rows(rows);
}

// NAME cid=7, or NAME clid=7
Task<Result<Row>> ask_about(Tab& tab, const char* name, const char* id_property, std::int64_t id,
                            std::vector<std::string> gather, Loop::Time patience)
{
    const link::Command question{.name = name,
                                 .parameters = {{id_property, id}},
                                 .gather = std::move(gather),
                                 .is_harmless = link::is_empty_or_partial,
                                 .is_by_itself = true};
    return merged(collect(tab, question, {.patience = patience}), id_property, id);
}

Task<Result<Row>> watched_or_answered(std::shared_ptr<Watch> watch, Task<Result<Row>> answer)
{
    const Result<Row> row = co_await answer;
    if (row && row->empty())
        co_await linger(watch, late_figures);
    co_return row && !watch->rows.empty() ? Result<Row>(merge_rows(watch->rows)) : row;
}

Task<Result<Row>> first_row(Task<Result<Rows>> answer)
{
    const Rows rows = CO_TRY(co_await answer);
    co_return rows.empty() ? Row() : rows.front();
}

} // namespace

Task<Result<Row>> connection_figures(Tab& tab, std::int64_t client_id, Loop::Time patience)
{
    auto figures = watch(tab, [client_id](const codec::ParsedCommand& item) {
        return item.name == "notifyconnectioninfo" && is_about(item.row, "clid", client_id);
    });
    return watched_or_answered(std::move(figures),
                               ask_about(tab, "getconnectioninfo", "clid", client_id, {}, patience));
}

Task<Result<Row>> server_figures(TabRef tab)
{
    const std::string name = "notifyserverconnectioninfo";
    auto late = watch(*tab, [name](const codec::ParsedCommand& item) { return item.name == name; });
    const link::Command question{.name = "serverrequestconnectioninfo",
                                 .gather = {name},
                                 .is_harmless = link::is_empty_or_partial,
                                 .is_by_itself = true};
    const Result<Row> row = co_await first_row(collect(*tab, question, {.patience = 5s}));
    if (!row || !row->empty())
        co_return row;
    co_await linger(late, late_figures);
    co_return merge_rows(late->rows);
}

Task<Result<Row>> fetch_channel_info_row(TabRef tab, std::int64_t channel_id)
{
    if (!tab->connected())
        co_return Row();
    co_return co_await ask_about(*tab, "channelinfo", "cid", channel_id, {"notifychannelinfo", "channelinfo"}, 10s);
}

Task<std::string> fetch_channel_description(TabRef tab, std::int64_t channel_id)
{
    static constexpr const char* description = "channel_description";
    if (!tab->connected())
        co_return arg(tab->channels[channel_id], description);
    // Many servers send the text as a change of the channel, some after they have closed their answer.
    auto change = watch(*tab, [channel_id](const codec::ParsedCommand& item) {
        return item.row.contains(description) && num(item.row, "cid") == channel_id;
    });
    const Result<Row> answer = co_await ask_about(
        *tab, "channelgetdescription", "cid", channel_id,
        {"notifychanneldescriptionchanged", "notifychanneldescription", "channelgetdescription", "channeldescription"},
        8s);
    if (answer && !answer->contains(description))
        co_await linger(change, late_description);
    const Row fresh = answer && answer->contains(description) ? *answer : merge_rows(change->rows);
    if (!fresh.contains(description))
        co_return arg(tab->channels[channel_id], description);
    if (Row* row = tab->channels.find(channel_id))
        (*row)[description] = arg(fresh, description);
    co_return arg(fresh, description);
}

Task<Result<>> refresh_server_variables(TabRef tab, Loop::Time patience)
{
    const link::Command question{.name = "servergetvariables",
                                 .gather = {"notifyserverupdated", "notifyserveredited"},
                                 .is_harmless = link::is_empty_or_partial,
                                 .is_by_itself = true};
    const Rows rows = CO_TRY(co_await collect(*tab, question, {.patience = patience}));
    const Row variables = merge_rows(rows);
    patch_server_props(*tab, variables);
    session::note_server_patch(*tab, {{"virtualserver_uptime", arg(variables, "virtualserver_uptime")}});
    co_return {};
}

} // namespace orvane_yorn::features::info
