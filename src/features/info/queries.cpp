#include "features/info/queries.hpp"

#include "features/info/info.hpp"
#include "features/info/model/values.hpp"
#include "features/info/state.hpp"
#include "runtime/wait.hpp"
#include "session/collect.hpp"
#include "session/server.hpp"

namespace orvane_yorn::features::info {
namespace {

using session::collect;
using session::merge_rows;

// A server may have to ask the client before it has the figures. Should it close its answer first, this is how long
// they are waited for.
constexpr Loop::Time late_figures = 0ms;
constexpr Loop::Time late_description = 800ms;

// Gathers rows for as long as it is held.
struct Watch {
    std::function<bool(const codec::ParsedCommand&)> wants;
    Row gathered; // later rows win
    Later<bool> first_row;
};

struct Watches {
    std::vector<std::weak_ptr<Watch>> all;
};

std::shared_ptr<Watch> watch(Tab& tab, std::function<bool(const codec::ParsedCommand&)> wants)
{
    auto made = std::make_shared<Watch>(std::move(wants));
    tab.part<Watches>().all.push_back(made);
    return made;
}

Task<> linger(std::shared_ptr<Watch> watch, Loop::Time time)
{
    if (time > 0ms && watch->gathered.empty()) {
        const Loop::Timer limit = Loop::here().after(time, [give = watch->first_row.giver()] { give(false); });
        co_await watch->first_row;
    }
}

// A row that names nobody is about the one who was asked for.
bool is_about(const Row& row, std::string_view id_property, std::int64_t id)
{
    const std::int64_t named = model::int_of(row, id_property);
    return named == id || (id_property == "clid" ? named == 0 : !row.contains(id_property));
}

Task<Result<Row>> merged(Task<Result<Rows>> answer, std::string_view id_property, std::int64_t id)
{
    Result<Rows> rows = co_await answer;
    if (!rows)
        co_return fail(rows.error());
    std::erase_if(*rows, [&](const Row& row) { return !is_about(row, id_property, id); });
    co_return merge_rows(*rows);
}

// NAME cid=7, or NAME clid=7
Task<Result<Row>> ask_about(Tab& tab, const char* name, const char* id_property, std::int64_t id,
                            std::vector<std::string> gather, Loop::Time patience)
{
    return merged(collect(tab, {name, {{id_property, std::to_string(id)}}, std::move(gather)}, patience), id_property,
                  id);
}

Task<Result<Row>> watched_or_answered(std::shared_ptr<Watch> watch, Task<Result<Row>> answer)
{
    const Result<Row> row = co_await answer;
    if (row && row->empty())
        co_await linger(watch, late_figures);
    co_return row && !watch->gathered.empty() ? Result<Row>(watch->gathered) : row;
}

Task<Result<Row>> first_row(Task<Result<Rows>> answer)
{
    const Result<Rows> rows = co_await answer;
    if (!rows)
        co_return fail(rows.error());
    co_return rows->empty() ? Row() : rows->front();
}

} // namespace

Task<Result<Row>> client_row(Tab& tab, std::int64_t client_id)
{
    return ask_about(tab, "clientinfo", "clid", client_id, {"notifyclientinfo", "clientinfo"}, 5s);
}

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
    const Result<Row> row = co_await first_row(collect(*tab, {"serverrequestconnectioninfo", {}, {name}}, 5s));
    if (!row || !row->empty())
        co_return row;
    co_await linger(late, late_figures);
    co_return late->gathered;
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
        return item.row.contains(description) && model::int_of(item.row, "cid") == channel_id;
    });
    const Result<Row> answer = co_await ask_about(
        *tab, "channelgetdescription", "cid", channel_id,
        {"notifychanneldescriptionchanged", "notifychanneldescription", "channelgetdescription", "channeldescription"},
        8s);
    if (answer && !answer->contains(description))
        co_await linger(change, late_description);
    const Row& fresh = answer && answer->contains(description) ? *answer : change->gathered;
    if (!fresh.contains(description))
        co_return arg(tab->channels[channel_id], description);
    if (Row* row = tab->channels.find(channel_id))
        (*row)[description] = arg(fresh, description);
    co_return arg(fresh, description);
}

Task<> refresh_server_variables(TabRef tab, Loop::Time patience)
{
    const Result<Rows> rows =
        co_await collect(*tab, {"servergetvariables", {}, {"notifyserverupdated", "notifyserveredited"}}, patience);
    if (!rows)
        co_return;
    const Row variables = merge_rows(*rows);
    patch_server_props(*tab, variables);
    session::note_server_patch(*tab, {{"virtualserver_uptime", arg(variables, "virtualserver_uptime")}});
}

void feed_watches(Tab& tab, const codec::ParsedCommand& item)
{
    constexpr std::size_t most_bytes = 1 << 20;
    auto& watches = tab.part<Watches>().all;
    std::erase_if(watches, [](const auto& watch) { return watch.expired(); });
    for (const auto& weak : watches) {
        if (const auto watch = weak.lock(); watch->wants(item) && bytes_of(watch->gathered) < most_bytes) {
            watch->gathered = merge_rows({watch->gathered, item.row});
            watch->first_row.giver()(true);
        }
    }
}

} // namespace orvane_yorn::features::info
