/*
 * Carries the traffic between one server connection and the page. Commands go out through ask;
 * deliver spreads the rows of each line over mirror, watches, hooks and waiting questions; lost
 * ends whatever still waits for the connection. Events for the page pass emit, which drops them
 * once the tab is closed and lets fewer wait in a flood, or emit_latest, which has them written
 * when the outbox asks. Mute states and uptime are worked out from the fields of tab and directory
 * whenever somebody wants them.
 */
#include "session/tab.hpp"

#include "base/system.hpp"
#include "base/text.hpp"
#include "session/audio.hpp"
#include "session/directory.hpp"
#include "session/notifications.hpp"
#include "session/people.hpp"
#include "session/texts.hpp"
#include "session/watch.hpp"

#include <algorithm>

namespace orvane_yorn::session {

// The page's log has no room for more.
constexpr std::size_t most_shown_lines = 200;
// Whoever hears them late needs no more.
constexpr std::size_t most_sounds = 4;

// By channel, as if each event took its time to say.
struct Said {
    std::map<std::string, Loop::Time, std::less<>> until;
};

std::string_view name_of(State state)
{
    // In the order of State: a new state needs its name at the same place.
    constexpr std::string_view names[] = {"connecting", "connected", "reconnecting", "disconnected", "error"};
    return names[int(state)];
}

Tab::Tab(Directory& directory, std::string id)
    : directory(directory)
    , id(std::move(id))
    , visit(++directory.visits)
    , commands([this](std::string line) { connection->send(std::move(line)); },
               [this](const Person& person) { return number_for_command(*this, person); },
               [this] { return connection ? connection->steady_for() : Loop::Time::max(); },
               directory.commands_in_a_second)
{
}

Tab::~Tab()
{
    // Tasks end before the parts go, because a task may hold a reference into a part, as the one
    // that follows new channels does.
    tasks.end_now();
    drop_parts();
}

Later<Result<Rows>> Tab::ask(link::Command command, Loop::Time patience)
{
    if (!connection)
        return Later<Result<Rows>>(closed ? fail("error.connectionClosed") : fail("error.notConnected"));
    return commands.ask(std::move(command), patience);
}

void Tab::deliver(const codec::Line& rows, const std::function<bool(const Row&)>& may_go_on)
{
    // What the connection list shows of this tab. It is compared once for the whole line, so that
    // many rows bring one new list at most.
    auto listed = [this] { return std::tuple(label, own_channel_id, microphone_of(*this)); };
    const auto before = listed();
    const std::vector<std::int64_t> own_before = own_others(*this);
    bool changed = false, complete = true;
    for (const codec::ParsedCommand& item : rows) {
        // Looked at before each row, since handling the last one may have closed the tab. After an
        // early stop the waiting questions don't get the line, but finish_line and a due snapshot
        // still run.
        complete = !closed && (!may_go_on || may_go_on(item.row));
        if (!complete)
            break;
        // A row that ends one of the tab's own questions leaves the mirror alone; watches and
        // hooks see it all the same.
        if (!commands.questions.ends_own_question(item))
            changed |= apply_core_notify(*this, item);
        feed_watches(*this, item);
        directory.hooks.on_row(*this, item);
    }
    if (complete)
        commands.questions.take(rows);
    finish_line(*this);
    if (changed)
        snapshot();
    if (changed && (!directory.whispers.wishes.empty() || own_before != own_others(*this)))
        audio_changed(directory);
    if (before != listed())
        directory.emit_connection_list();
}

void Tab::lost()
{
    // The pointer is emptied before the questions end, so whoever asks again on getting the error
    // is refused at once by ask.
    const bool was_on_server = std::exchange(connection, nullptr) && reached_connected;
    commands.end({"error.connectionClosed"});
    end_watches(*this);
    if (was_on_server)
        directory.hooks.on_lost(*this);
}

void Tab::emit(const std::string& channel, const json& argument, std::size_t most_waiting)
{
    if (closed)
        return;
    constexpr Loop::Time for_each = 10ms, for_a_burst = 3s;
    constexpr std::size_t most_in_a_flood = 30;
    const Loop::Time now = Loop::here().now();
    // Moves 10 ms ahead for each event. After 301 events at one moment it stands 3.01 s ahead, so
    // from the 302nd on at most 30 may wait. It then stays where it is until the clock has come
    // within 3 s of it.
    Loop::Time& said_until = part<Said>().until[channel];
    if (said_until > now + for_a_burst)
        most_waiting = std::min(most_waiting, most_in_a_flood);
    else
        said_until = std::max(said_until, now) + for_each;
    directory.outbox.emit_recent(id + channel, most_waiting, channel, argument);
}

void Tab::emit_own(const std::string& channel, json object, std::size_t most_waiting)
{
    object["connectionId"] = id;
    emit(channel, object, most_waiting);
}

void Tab::emit_latest(const std::string& channel, std::string_view subject, std::function<json(Tab&)> write,
                      Loop::Time rest)
{
    // Holds the tab weakly: an event that waits in the outbox must not keep a tab alive, and comes
    // out empty when the tab has gone or closed meanwhile.
    auto write_event = [weak = weak_from_this(), write = std::move(write)]() -> std::string {
        const TabRef tab = weak.lock();
        json event = tab && !tab->closed ? write(*tab) : json();
        if (event.is_null())
            return "";
        event["connectionId"] = tab->id;
        return to_text(event);
    };
    if (!closed)
        directory.outbox.emit_latest(fmt::format("{} {} {}", id, channel, subject), channel, write_event, rest);
}

void Tab::log(std::string text, Level level, LogKind kind, bool is_of_others)
{
    if (is_of_others && level == Level::Info && directory.active != id)
        return;
    constexpr std::size_t longest = 4096;
    // Server messages keep their line breaks; everything else becomes one line.
    if (kind != LogKind::ServerMessage)
        text = on_one_line(std::move(text));
    if (count_chars(text) > longest)
        text = cut_chars(text, longest) + "…";
    // A file's name or a text that changes the direction of writing would take the rest of the line with it.
    for (const char* turn : {"\u202A", "\u202B", "\u202C", "\u202D", "\u202E"})
        text = replace_all(std::move(text), turn, "");
    // Both tables follow the order of their enums. The empty first kind stands for Other, which is
    // sent without a "kind".
    constexpr std::string_view levels[] = {"info", "warn", "error", "system"};
    constexpr std::string_view kinds[] = {
        "",           "poke",     "view-enter", "view-enter-channel", "moved-kicked", "server-message", "server-closed",
        "connecting", "connected"};
    const std::int64_t now = now_ms();
    // The serial number keeps lines of the same millisecond apart: 255 is written as 000ff. It
    // starts over after 1,048,576 lines.
    json line = {{"id", fmt::format("log-{}-{:05x}", now, directory.log_serial++ & 0xFFFFF)},
                 {"level", levels[int(level)]},
                 {"text", std::move(text)},
                 {"timestamp", now},
                 {"visit", visit}};
    if (kind != LogKind::Other)
        line["kind"] = kinds[int(kind)];
    emit_own("connection:on-event-log", std::move(line), most_shown_lines);
}

void Tab::queue_sound(std::string_view key)
{
    emit_own("connection:on-sound-event", {{"key", key}}, most_sounds);
}

std::string Tab::t(std::string_view key, const Values& values) const
{
    return directory.texts.t(key, values);
}

bool Tab::input_muted() const
{
    // One tab at a time has the microphone, so the others count as muted whatever the switches
    // say.
    return output_muted() || directory.preferred.input_muted || directory.microphone != id;
}

MuteState Tab::mute_state() const
{
    return {input_muted() && directory.transmit != id, output_muted()};
}

bool Tab::viewer_deafened() const
{
    return output_muted() || flag(clients[own_client_id], "client_output_muted");
}

std::optional<std::int64_t> Tab::server_uptime_seconds() const
{
    if (!uptime_mark)
        return {};
    const auto& [seconds, told] = *uptime_mark;
    const std::int64_t since = (Loop::here().now() - told) / 1s;
    // 100 seconds told 65.9 seconds ago make 165. The cap keeps a huge number from the server from
    // running over.
    return seconds + std::min(since, INT64_MAX - seconds);
}

} // namespace orvane_yorn::session
