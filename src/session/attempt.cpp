#include "session/attempt.hpp"

#include "base/system.hpp"
#include "link/refusals.hpp"
#include "session/audio.hpp"
#include "session/cut_texts.hpp"
#include "session/event_log.hpp"
#include "session/intake.hpp"
#include "session/kept.hpp"
#include "session/lamps.hpp"
#include "session/own_state.hpp"
#include "session/server.hpp"
#include "session/snapshot.hpp"
#include "session/subscriptions.hpp"
#include "session/watch.hpp"
#include "session/way_back.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

// Entering brings every client of the server into view; nobody wants to hear or read that.
constexpr Loop::Time quiet_after_entering = 5s;

// As the server named the user on entering: it adds a number to a name that is taken.
struct GivenName {
    std::string text;
    bool has_twin = false;
};

const std::string& own_name(const Tab& tab)
{
    return arg(tab.clients[tab.own_client_id], "client_nickname");
}

// Where the user sat when the connection was lost. A channel's number may be another one's by now.
struct LastPlace {
    std::int64_t channel = 0;
    std::string name;

    bool operator==(const LastPlace&) const = default;
};

LastPlace place_of(const Tab& tab)
{
    return {tab.own_channel_id, channel_name(tab, tab.own_channel_id)};
}

// Whoever goes on speaking would take those who hear it for the people of before.
void tell_of_other_place(Tab& tab)
{
    const LastPlace before = std::exchange(tab.part<LastPlace>(), {}), now = place_of(tab);
    if (before.channel == 0 || now.channel == 0 || before == now)
        return;
    const std::string line = tab.t("log.backElsewhere", {{"from", before.name}, {"to", now.name}});
    tab.log(line, Level::Warn);
    tab.queue_sound("user.moved.self");
    tab.emit_own("connection:on-disconnect-notice",
                 {{"title", tab.t("connectionEnd.elsewhere")},
                  {"message", line},
                  {"reconnecting", false},
                  {"serverName", tab.directory.title_of(tab)},
                  {"timestamp", now_ms()}});
}

void become_connected(Tab& tab)
{
    log::info("[link] connected");
    enter_place(tab);
    tab.state = State::Connected;
    tab.error.clear();
    tab.reached_connected = true;
    tab.cues_quiet_until = Loop::here().now() + quiet_after_entering;
    ++tab.connection_count;
    // Nothing leads back any more to the server that the user has left for this one, or to what was said there.
    const link::ConnectParams left = std::exchange(tab.part<WayBack>(), {}).params;
    tab.directory.conversations.erase({left.address, left.identity_id});
    const std::string given_name = own_name(tab);
    tab.part<GivenName>() = {given_name};
    tab.log(
        tab.t("log.connectedAs", {{"nickname", without_client_links(given_name.empty() ? tab.nickname : given_name)}}),
        Level::System, LogKind::Connected);
    for (auto& [text, level] : std::exchange(tab.server_messages, {}))
        tab.log(std::move(text), level, LogKind::ServerMessage);
    tell_of_other_place(tab);
    tab.snapshot(true);
    tab.directory.emit_connection_list();
    tab.directory.hooks.on_connected(tab);
}

// Most servers send their groups unasked.
Task<> fetch_groups(TabRef tab, tree::Table Tab::* groups, std::string command)
{
    if (!(*tab.*groups).empty())
        co_return;
    Result<Rows> rows = co_await tab->ask({.name = command, .is_by_itself = true});
    for (const Row& row : rows.value_or(Rows()))
        (*tab.*groups).merge(row);
    tab->snapshot();
}

// After a loss the server may still show the earlier session for a while, which keeps the name.
void take_name_back(Tab& tab)
{
    GivenName& given = tab.part<GivenName>();
    if (tab.connection_count < 2 || given.text == tab.nickname || given.text != own_name(tab))
        return;
    const bool has_twin = std::ranges::any_of(tab.clients, [&](const Row& client) {
        return arg(client, "client_nickname") == tab.nickname
            && arg(client, "client_unique_identifier")
            == arg(tab.clients[tab.own_client_id], "client_unique_identifier");
    });
    if (std::exchange(given.has_twin, has_twin) && !has_twin)
        tell_unasked(tab, {{"client_nickname", tab.nickname}});
}

Task<> fetch_lists(TabRef tab, Later<Rows>::Giver done)
{
    Later<Result<Rows>> channels = tab->ask({"channellist"});
    Later<Result<Rows>> clients = tab->ask({"clientlist"});
    note_channel_list(*tab, (co_await channels).value_or(Rows()));
    done((co_await clients).value_or(Rows()));
}

// Servers push their channels, and who is in view, while the client enters. What the lists add to that isn't worth a
// long wait.
Task<> stop_waiting_for_lists(TabRef tab, Later<Rows>::Giver done)
{
    auto is_end = [](const codec::ParsedCommand& item) { return item.name == "channellistfinished"; };
    const auto pushed = watch(*tab, [](const auto&) { return false; }, is_end);
    if (!co_await ended(pushed, link::usual_patience))
        co_return;
    co_await sleep(2s);
    done(Rows());
}

Task<> take_in_lists(TabRef tab)
{
    Later<Rows> clients;
    Tasks waiting;
    waiting.spawn(stop_waiting_for_lists(tab, clients.giver()));
    waiting.spawn(fetch_lists(tab, clients.giver()));
    replace_directory(*tab, co_await clients);
}

// From "initserver" on. It ends, with all that it started, when the attempt does.
Task<> stay(TabRef tab)
{
    co_await take_in_lists(tab);
    become_connected(*tab);
    tell_own_state(*tab);

    (void)subscribe_to_all(*tab, true);
    (void)tab->ask({.name = "servergetvariables", .is_by_itself = true});
    Tasks questions;
    questions.spawn(fetch_groups(tab, &Tab::server_groups, "servergrouplist"));
    questions.spawn(fetch_groups(tab, &Tab::channel_groups, "channelgrouplist"));
    for (;;) {
        co_await sleep(1s);
        show_server_info(*tab);
        reconcile_talk_lamps(*tab);
        take_name_back(*tab);
    }
}

// What the connection's listener works on.
struct Attempt {
    void add(codec::Line rows)
    {
        const std::size_t bytes = bytes_of(rows);
        if (!intake.add(bytes, [this, rows = std::move(rows)] { take(rows); }))
            end({Ending::Kind::Overrun, {"connectionEnd.overrun"}});
    }

    void take(const codec::Line& rows)
    {
        if (over || rows.empty())
            return;
        const bool accepts = !tab->connection && rows.front().name == "initserver";
        if (accepts)
            tab->connection = tab->attempt;
        if (!tab->connection && rows.front().name == "error" && arg(rows.front().row, "id") != "0")
            return end({Ending::Kind::Failed, link::server_error(rows.front().row)});

        const auto latest = thread_time() + tab->directory.longest_line;
        bool is_too_much = false;
        tab->deliver(rows, [&](const Row& row) {
            is_too_much = !has_room(*tab, row) || thread_time() > latest;
            return !is_too_much;
        });
        if (is_too_much)
            end({Ending::Kind::Overrun, {"connectionEnd.overrun"}});
        else if (tab->self_leave)
            end({Ending::Kind::Removed});
        else if (accepts)
            tasks.spawn(stay(tab));
    }

    void end(Ending ending)
    {
        over = true;
        tasks.end();
        ended.giver()(std::move(ending));
    }

    TabRef tab;
    Intake intake;
    Later<Ending> ended;
    bool over = false;
    Tasks tasks;
};

link::Listener listener_for(const std::shared_ptr<Attempt>& attempt)
{
    const Tab& tab = *attempt->tab;
    return {
        .on_rows =
            [weak = std::weak_ptr(attempt)](codec::Line rows) {
                cut_texts(rows);
                if (auto alive = weak.lock())
                    alive->add(std::move(rows));
            },
        .on_end =
            [weak = std::weak_ptr(attempt)](Error error) {
                // Behind what the server has said before, such as why.
                if (auto alive = weak.lock())
                    std::ignore = alive->intake.add(0, [attempt = alive.get(), error = std::move(error)] {
                        attempt->end({Ending::Kind::Failed, error});
                    });
            },
        .on_voice =
            [weak = std::weak_ptr(tab.directory.voice), id = tab.id](const protocol::VoiceFrame& frame) {
                if (auto voice = weak.lock())
                    voice->push_downlink(id, frame);
            },
    };
}

} // namespace

Task<Ending> run_link(TabRef tab, link::ConnectParams params)
{
    tab->reached_connected = false;
    tab->pending_channels.clear();
    tab->self_leave.reset();

    const auto attempt = std::make_shared<Attempt>(tab);
    tab->attempt = tab->directory.dial(std::move(params), listener_for(attempt));
    Ending ending = co_await attempt->ended;
    tab->nickname = chosen_nickname(*tab);
    if (tab->reached_connected)
        tab->part<LastPlace>() = place_of(*tab);
    tab->lost();
    tab->attempt = nullptr;
    co_return ending;
}

std::string chosen_nickname(Tab& tab)
{
    const std::string& name = own_name(tab);
    const bool is_new = tab.reached_connected && !name.empty() && name != tab.part<GivenName>().text;
    return is_new ? name : tab.nickname;
}

} // namespace orvane_yorn::session
