/*
 * Asks a server about itself, one of its channels or a client's connection, and hands back rows
 * or, for a description, text. Where the server may send what was asked for as a notification, a
 * watch is set up before the command goes out, so that nothing arriving ahead of the answer is
 * missed. Answer and watch are then weighed together: an extra wait follows only when the answer
 * was no refusal and neither of the two has brought anything.
 */
#include "features/info/queries.hpp"

#include "link/refusals.hpp"
#include "session/people.hpp"
#include "session/watch.hpp"

namespace orvane_yorn::features::info {
namespace {

using session::watch;

constexpr Loop::Time late_figures = 1s, late_description = 800ms;

link::Command question(std::string name, link::Parameters about, std::vector<std::string> gather = {})
{
    return {.name = std::move(name),
            .parameters = std::move(about),
            .gather = std::move(gather),
            .is_harmless = link::is_empty_or_partial,
            .is_by_itself = true};
}

// A server may have to ask the client before it has the figures, and close its answer first: "ok" without figures means
// that they are on their way.
Task<Result<Rows>> figures_in(std::shared_ptr<session::Watch> notifications, Later<Result<Rows>> answer)
{
    // A refusal goes straight back to the caller, without the extra wait.
    const Rows rows = CO_TRY(co_await answer);
    if (rows.empty() && notifications->rows.empty())
        co_await session::ended(notifications, late_figures);
    // Notified rows win over those in the answer.
    co_return notifications->rows.empty() ? rows : notifications->rows;
}

} // namespace

Task<Result<Rows>> connection_figures(Tab& tab, std::int64_t client_id, Loop::Time patience)
{
    auto figures = watch(tab, [client_id](const codec::ParsedCommand& item) {
        // A notification whose "clid" reads as 0 names nobody and is taken as well.
        const std::int64_t whose = num(item.row, "clid");
        return item.name == "notifyconnectioninfo" && (whose == client_id || whose == 0);
    });
    const link::Parameters whose = {{"clid", session::person_with(tab, client_id)}};
    return figures_in(std::move(figures), tab.ask(question("getconnectioninfo", whose), patience));
}

Task<Result<Rows>> server_figures(Tab& tab)
{
    auto figures = watch(tab, [](const auto& item) { return item.name == "notifyserverconnectioninfo"; });
    return figures_in(std::move(figures), tab.ask(question("serverrequestconnectioninfo", {}), 5s));
}

Task<Result<Row>> fetch_channel_info_row(TabRef tab, std::int64_t channel_id)
{
    if (!tab->connected())
        co_return Row();
    const link::Command command = question("channelinfo", {{"cid", channel_id}}, {"notifychannelinfo", "channelinfo"});
    co_return merge_rows(CO_TRY(co_await tab->ask(command, 10s)));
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
    const link::Command command = question(
        "channelgetdescription", {{"cid", channel_id}},
        {"notifychanneldescriptionchanged", "notifychanneldescription", "channelgetdescription", "channeldescription"});
    // The result is kept instead of passed on, because a refusal too has to end in a text: the
    // caught one or the stored one.
    const Result<Rows> answer = co_await tab->ask(command, 8s);
    Row fresh = merge_rows(answer.value_or(Rows()));
    // The wait is skipped when a change was already caught or the server refused. An "ok" without
    // the text and without a change is what starts it.
    if (!fresh.contains(description)) {
        if (answer && change->rows.empty())
            co_await session::ended(change, late_description);
        fresh = merge_rows(change->rows);
    }
    if (!fresh.contains(description))
        co_return arg(tab->channels[channel_id], description);
    // Looked up only now, after the waits, and with find: a channel that has gone meanwhile isn't
    // put back.
    if (Row* row = tab->channels.find(channel_id))
        (*row)[description] = arg(fresh, description);
    co_return arg(fresh, description);
}

Later<Result<Rows>> refresh_server_variables(Tab& tab, Loop::Time patience)
{
    return tab.ask(question("servergetvariables", {}), patience);
}

} // namespace orvane_yorn::features::info
