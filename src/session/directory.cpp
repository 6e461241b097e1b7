/*
 * Keeps the list of open tabs and which of them is active, and tells the page when either changes.
 * `open_tab` puts a tab in the list and starts the task that connects it; `close_link` undoes both
 * and lets the farewell to the server go on without the tab. What was said moves from a closed tab
 * into `conversations`, under its address and identity, where the next tab with the same two picks
 * it up.
 */
#include "session/directory.hpp"

#include "base/payload.hpp"
#include "session/audio.hpp"
#include "session/chat.hpp"
#include "session/connection_task.hpp"
#include "session/lamps.hpp"
#include "session/own_state.hpp"
#include "session/way_back.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

// The coroutine holds the connection itself, as the tab may be gone by then. It keeps its pass
// until the closing is over, and `goodbyes_said` waits at the same gate.
Task<> say_goodbye(Directory* directory, std::shared_ptr<link::Connection> connection)
{
    Later<bool> heard = connection->close(text(directory->store.read(store::settings_document), "quitMessage"));
    Gate::Pass pass = co_await directory->goodbyes.enter();
    co_await heard;
}

json listed(Tab& tab)
{
    json entry = {{"address", tab.address},
                  {"away", tab.away},
                  {"awayMessage", tab.away_message},
                  {"id", tab.id},
                  {"label", tab.directory.title_of(tab)},
                  {"microphone", microphone_of(tab)},
                  {"state", name_of(tab.state)},
                  {"visit", tab.visit},
                  {"channel", std::max<std::int64_t>(tab.own_channel_id, 0)},
                  {"identity", tab.identity_id},
                  {"nickname", tab.nickname}};
    // The page gets "serverBefore" and "ended" only when there is something to tell, so it has to
    // cope without them.
    if (std::string server = server_before(tab); !server.empty())
        entry["serverBefore"] = std::move(server);
    if (const LastWords& words = tab.part<LastWords>(); !tab.busy())
        entry["ended"] = {
            {"title", words.title}, {"message", words.message}, {"isPasswordWrong", words.is_password_wrong}};
    return entry;
}

// After the active tab has changed, or the tab `gone` was closed.
void show_active_tab(Directory& directory, std::string_view gone = {})
{
    directory.emit_connection_list();
    audio_changed(directory);
    show_own_voice(directory);
    if (TabRef tab = directory.active_tab())
        return tab->snapshot(true);
    // No tab is left to take a snapshot of, so the page is told outright that `gone` is
    // disconnected and its tree empty.
    directory.outbox.emit("connection:on-state-changed",
                          {{"connectionId", gone}, {"error", ""}, {"state", name_of(State::Disconnected)}});
    directory.outbox.emit("connection:on-tree-changed", {{"connectionId", gone}, {"tree", json::array()}});
}

// Whoever comes back to a server as the same person goes on with what was said there: after a kick, for example, or
// from a wrong address.
void take_conversations(Tab& tab)
{
    // `extract` takes the entry out, so of two tabs with the same address and identity only the
    // first gets it.
    const auto kept = tab.directory.conversations.extract({tab.address, tab.identity_id});
    if (!kept)
        return;
    std::tie(tab.chat_messages, tab.pokes) = std::move(kept.mapped());
    // The records still bear the id of the tab that was closed.
    for (auto* records : {&tab.chat_messages, &tab.pokes})
        for (json& record : *records)
            record["connectionId"] = tab.id;
    // A number such as in "pm-7" may be somebody else's on this visit.
    std::erase_if(tab.chat_messages, [](const json& message) { return is_by_number(text(message, "channelId")); });
}

// A server that throws somebody out, or is lost, takes nothing of what was said there.
void leave_conversations(Tab& tab)
{
    // Runs before `close_link`, which moves the texts away and sets the state to disconnected.
    // Emptied here, they leave nothing to keep, so closing a connected tab forgets them.
    if (!tab.connected())
        return;
    tab.chat_messages.clear();
    tab.pokes.clear();
}

} // namespace

void Directory::start()
{
    preferred = load_preferred_audio(store);
    // The function holds its own copy of `uplink` and doesn't go through the directory.
    voice->set_uplink(
        [route = uplink](const std::string& tab, voice::Uplink frame) { route->send(tab, std::move(frame)); });
    voice->set_talk_events([this](voice::TalkEvent event) { route_talk_event(*this, event); });
    voice->set_hardware_events([this](voice::Hardware now) {
        hardware = now;
        for (const TabRef& tab : tabs)
            if (tab->connected())
                tell_hardware(*tab);
    });
    audio_changed(*this);
}

TabRef Directory::find(std::string_view id) const
{
    auto found = std::ranges::find(tabs, id, &Tab::id);
    return found == tabs.end() ? nullptr : *found;
}

bool Directory::any_connected() const
{
    return std::ranges::any_of(tabs, &Tab::connected);
}

std::string Directory::title_of(const Tab& tab) const
{
    const std::string& title = tab.label.empty() ? tab.server_title() : tab.label;
    // Whether no other tab with the same label shares this field. For the label itself that means
    // that nobody else has it.
    auto differs_by = [&](std::string Tab::* field) {
        return std::ranges::none_of(tabs, [&](const TabRef& other) {
            return other.get() != &tab && other->label == tab.label && (*other).*field == tab.*field;
        });
    };
    if (differs_by(&Tab::label))
        return title;
    if (differs_by(&Tab::nickname))
        return fmt::format("{} · {}", tab.nickname, title);
    // Reached when the nickname alone doesn't tell the tabs apart. With Ann on host-a, Ann on
    // host-b and Bob on host-a under one label, the first needs both nickname and address, the
    // second only its address, and Bob was done above.
    const std::string name = differs_by(&Tab::address) ? "" : tab.nickname + " · ";
    return fmt::format("{}{} · {}", name, tab.address, title);
}

TabRef Directory::open_tab(link::ConnectParams params, std::string id, std::string label)
{
    TabRef tab = std::make_shared<Tab>(*this, std::move(id));
    tab->address = params.address;
    tab->label = std::move(label);
    tab->nickname = params.nickname;
    tab->identity_id = params.identity_id;
    tab->privilege_key = params.privilege_key;
    // Read before `close_link`, since the tab shown may be the very one that is replaced.
    const TabRef shown = active_tab();
    tab->deafened = shown ? shown->deafened : preferred.output_muted;
    // Its neighbour would slide into its place, where somebody may stand who looks the same.
    const auto place = std::ranges::find(tabs, tab->id, &Tab::id) - tabs.begin();
    // The place is found first, while the old tab is still listed: reopening b in a, b, c gives 1,
    // and the new tab goes between a and c. An unknown id gives the end of the list. The
    // conversations come after the closing, which is what stores those of the old tab.
    close_link(tab->id);
    take_conversations(*tab);
    tabs.insert(tabs.begin() + place, tab);
    turn_to(*this, tab->id);
    emit_connection_list();
    audio_changed(*this);
    tab->snapshot();
    tab->tasks.spawn(run_tab(tab, std::move(params)));
    return tab;
}

void Directory::set_active(std::string_view id)
{
    if (!find(id))
        return;
    turn_to(*this, std::string(id));
    show_active_tab(*this);
}

void Directory::close_link(std::string_view id)
{
    // This reference keeps the tab alive once it is off the list. Which tab is active next is left
    // to the callers.
    TabRef tab = find(id);
    if (!tab)
        return;
    std::erase(tabs, tab);
    tab->closed = true;
    // Empty conversations aren't stored, or they would replace what an earlier tab left under the
    // same key.
    if (!tab->chat_messages.empty() || !tab->pokes.empty())
        conversations[{tab->address, tab->identity_id}] = {std::move(tab->chat_messages), std::move(tab->pokes)};
    tab->state = State::Disconnected;
    leave_place(*tab);
    tab->lost();
    tab->tasks.end();
    outbox.withdraw(tab->id);
    drop_voice(*tab);
    // Spawned among the directory's tasks, as the tab's own have just been ended.
    if (tab->attempt)
        tasks.spawn(say_goodbye(this, std::move(tab->attempt)));
    hooks.on_closed(*tab);
}

void Directory::close_tab(std::string_view id)
{
    const TabRef tab = find(id);
    if (!tab)
        return;
    leave_conversations(*tab);
    close_link(tab->id);
    // Closing a tab in the background leaves the active one as it is; otherwise the last in the
    // list takes over.
    if (!active_tab())
        turn_to(*this, tabs.empty() ? "" : tabs.back()->id);
    show_active_tab(*this, tab->id);
    say_if_unheard(*this);
}

void Directory::close_all()
{
    while (!tabs.empty()) {
        leave_conversations(*tabs.front());
        close_link(tabs.front()->id);
    }
    // `active` is emptied before the call begins, so no active tab is found and the page hears
    // that the former one is disconnected.
    show_active_tab(*this, std::exchange(active, ""));
}

Task<bool> Directory::goodbyes_said()
{
    Gate::Pass pass = co_await goodbyes.enter();
    co_return true;
}

json Directory::connection_list() const
{
    json connections = json::array();
    for (const TabRef& tab : tabs)
        connections.push_back(listed(*tab));
    // Without an active tab the page gets null, not an empty id.
    return {{"activeConnectionId", active.empty() ? json() : json(active)}, {"connections", std::move(connections)}};
}

void Directory::emit_connection_list()
{
    outbox.emit("connection:on-connections-changed", connection_list());
}

} // namespace orvane_yorn::session
