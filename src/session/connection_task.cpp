#include "session/connection_task.hpp"

#include "base/system.hpp"
#include "base/text.hpp"
#include "link/refusals.hpp"
#include "platform/network.hpp"
#include "session/attempt.hpp"
#include "session/audio.hpp"
#include "session/event_log.hpp"
#include "session/own_state.hpp"
#include "session/reasons.hpp"
#include "session/server.hpp"
#include "session/texts.hpp"
#include "session/way_back.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

constexpr Loop::Time first_pause = 2s;
constexpr Loop::Time longest_pause = 30s;
// A new address comes before the way to the outside and the names.
constexpr Loop::Time network_settles = 1s;

// After a server's restart all its users would knock at the same moments.
Loop::Time up_to_a_third_more(Loop::Time pause)
{
    return pause + Loop::Time(g_random_int_range(0, static_cast<int>(pause.count() / 3)));
}

// What the end of an attempt means to the user.
struct Verdict {
    State next;
    std::string_view title; // a catalog key
    std::string line;
    Level level;
    std::string_view cue;
    std::string error; // shown with the state
    std::optional<std::int64_t> reason_id;
    std::string cause; // for the program's log, which names no server and nobody on it
    LogKind kind = LogKind::Other;
    bool is_password_wrong = false;
};

constexpr int wrong_server_password = 1028;

// Trying again can't help: security level, client or server password, ban.
bool is_lasting(const Error& refusal)
{
    constexpr int ids[] = {519, 520, wrong_server_password, 3329};
    return std::ranges::count(ids, refusal.id) > 0;
}

// What keeps the user out may be of their own: the channel that they asked for or sat in is gone or full, or the server
// still shows the earlier session, which has the name.
bool go_round(const Error& refusal, link::ConnectParams& params, const Tab& tab)
{
    constexpr int nickname_in_use = 513;
    const std::string& nickname = tab.nickname;
    if (refusal.id == nickname_in_use && tab.state == State::Reconnecting && params.nickname == nickname) {
        params.nickname = cut_chars(nickname, longest_nickname - 1) + (nickname.ends_with('1') ? "2" : "1");
        return true;
    }
    return link::is_about_channel(refusal) && !std::exchange(params.default_channel, "").empty();
}

// "client version outdated" and "client is modified": the server found no signature that it trusts.
bool concerns_version(const Error& refusal)
{
    return refusal.id == 522 || refusal.id == 525;
}

Verdict lost(const Tab& tab)
{
    return {State::Reconnecting, "connectionEnd.lost", tab.t("log.connectionLost"), Level::Error,
            "connection.disconnected.timeout"};
}

// Behind a colon stands what the user has typed, and a server's own words may be about anybody.
std::string loggable(const Error& error)
{
    const std::string told = i18n::plain(error);
    return error.id > 0 ? fmt::format(": the server's error {}", error.id) : ": " + told.substr(0, told.find(':'));
}

Verdict failed(const Tab& tab, const Error& error, State next)
{
    const std::string text =
        concerns_version(error) ? tab.t("log.versionRefused", {{"error", error}}) : tab.directory.texts.t(error);
    return {.next = next,
            .title = "connectionEnd.failed",
            .line = tab.t("log.connectionFailed", {{"error", text}}),
            .level = Level::Error,
            .error = text,
            .cause = loggable(error),
            .is_password_wrong = error.id == wrong_server_password};
}

Verdict removed(const Tab& tab, const Row& leave)
{
    const std::string invoker = invoker_tag(leave), by = invoker.empty() ? "" : "By";
    const std::int64_t ban_time = num(leave, "bantime");
    auto line = [&](const std::string& key) {
        return tab.t(key,
                     {{"invoker", invoker},
                      {"duration", format_duration(ban_time, tab.directory.texts)},
                      {"msgSuffix", msg_suffix(leave)}});
    };
    switch (num(leave, "reasonid")) {
    case reason::server_kick:
        return {.next = State::Disconnected,
                .title = "connectionEnd.kicked",
                .line = line("log.selfKickedServer" + by),
                .level = Level::Warn,
                .cue = "server.kicked",
                .kind = LogKind::MovedOrKicked};
    case reason::ban:
        return {.next = State::Disconnected,
                .title = "connectionEnd.banned",
                .line = line((ban_time > 0 ? "log.selfBannedFor" : "log.selfBanned") + by),
                .level = Level::Warn,
                .cue = "connection.banned",
                .kind = LogKind::MovedOrKicked};
    case reason::left:
        return {State::Disconnected, "connectionEnd.closed", line("log.selfLeft"), Level::System,
                "connection.disconnected"};
    case reason::timed_out:
        return lost(tab);
    default:
        return {.next = State::Reconnecting,
                .title = "connectionEnd.stopped",
                .line = line("log.serverStopped"),
                .level = Level::System,
                .cue = "connection.disconnected",
                .kind = LogKind::ServerClosed};
    }
}

Verdict judge(Tab& tab, const Ending& ending)
{
    if (ending.kind == Ending::Kind::Removed) {
        Verdict verdict = removed(tab, *tab.self_leave);
        verdict.reason_id = num(*tab.self_leave, "reasonid");
        return verdict;
    }
    if (ending.kind == Ending::Kind::Overrun)
        return failed(tab, ending.error, State::Reconnecting);
    if (tab.reached_connected)
        return lost(tab);
    const bool is_unreached =
        ending.error.id == link::no_network || (ending.error.id == 0 && tab.part<Patience>().waits_for_server);
    const bool tries_again = (tab.state == State::Reconnecting || is_unreached) && !is_lasting(ending.error);
    return failed(tab, ending.error, tries_again ? State::Reconnecting : State::Error);
}

// A night without a server takes a thousand tries, and the page's log has room for two hundred lines.
class Story {
public:
    void tell(Tab& tab, const std::string& line, Level level, LogKind kind)
    {
        if (told.insert(std::hash<std::string>()(line)).second)
            tab.log(line, level, kind);
    }
    void begin_anew() { told.clear(); }

private:
    std::set<std::size_t> told;
};

void send_notice(Tab& tab, const Verdict& verdict)
{
    const LastWords& words = tab.part<LastWords>();
    json notice = {{"title", words.title},
                   {"message", words.message},
                   {"reconnecting", verdict.next == State::Reconnecting},
                   {"serverName", tab.directory.title_of(tab)},
                   {"timestamp", now_ms()}};
    if (verdict.reason_id)
        notice["reasonId"] = *verdict.reason_id;
    tab.emit_own("connection:on-disconnect-notice", std::move(notice));
    if (!verdict.cue.empty())
        tab.queue_sound(verdict.cue);
}

void carry_out(Tab& tab, const Verdict& verdict)
{
    clear_remote(tab);
    if (tab.state == verdict.next) // one more try of the same loss
        return tab.snapshot();
    log::info("[link] {}, now {}{}", name_of(tab.state), name_of(verdict.next), verdict.cause);
    tab.state = verdict.next;
    tab.error = verdict.error;
    tab.part<LastWords>() = {tab.t(verdict.title), verdict.error.empty() ? strip_bbcode(verdict.line) : verdict.error,
                             verdict.is_password_wrong};
    tab.snapshot(true);
    // Only now: after a mere loss this would open the microphone of somebody who isn't there.
    if (verdict.next != State::Reconnecting) {
        tab.away = false;
        tab.away_message.clear();
        tab.part<Commander>().is_on = false;
        leave_place(tab);
    }
    tab.directory.emit_connection_list();
    audio_changed(tab.directory);
    say_if_unheard(tab.directory);
    send_notice(tab, verdict);
}

// The new key offset; nothing when the refusal stands.
Task<std::optional<std::uint64_t>> raise_security_level(TabRef tab, std::string identity_id, std::uint8_t level)
{
    tab->log(tab->t("log.improvingSecurityLevel", {{"level", level}}), Level::System);
    Result<std::uint64_t> offset = co_await tab->directory.hooks.improve_security_level(identity_id, level);
    if (offset)
        co_return *offset;
    tab->log(tab->directory.texts.t(offset.error()), Level::Error);
    co_return std::nullopt;
}

} // namespace

Task<> run_tab(TabRef tab, link::ConnectParams first_params)
{
    link::ConnectParams& params = tab->part<WayIn>().params = std::move(first_params);
    bool may_improve = !params.identity_id.empty() && tab->directory.hooks.improve_security_level;
    tab->channel_password = params.channel_password;
    Story story;
    for (Loop::Time pause = first_pause;;) {
        story.tell(*tab, tab->t("log.connecting", {{"address", tab->address}}), Level::System, LogKind::Connecting);
        if (params.use_forum_identity && tab->directory.hooks.forum_identity)
            params.forum = tab->directory.hooks.forum_identity();
        Ending ending = co_await run_link(tab, params);
        if (tab->own_client_id > 0) // accepted, which uses the key up
            params.privilege_key.clear();
        if (tab->reached_connected) {
            pause = first_pause;
            story.begin_anew();
        }
        if (go_round(ending.error, params, *tab)) {
            if (tab->state == State::Connecting)
                story.tell(*tab, failed(*tab, ending.error, tab->state).line, Level::Error, LogKind::Other);
            continue;
        }
        params.nickname = tab->nickname;
        lead_to_own_channel(params, *tab);

        const std::optional<std::uint8_t> level = link::required_security_level(ending.error);
        if (level && std::exchange(may_improve, false)) {
            if (auto offset = co_await raise_security_level(tab, params.identity_id, *level)) {
                params.key_offset = *offset;
                continue;
            }
        }

        ending.error = link::about_nickname(ending.error, params.nickname);
        const Verdict verdict = judge(*tab, ending);
        story.tell(*tab, verdict.line, verdict.level, verdict.kind);
        carry_out(*tab, verdict);
        if (tab->state != State::Reconnecting)
            co_return;
        // A ban of seconds, or a server that would soon be too much again.
        if (link::is_flooding(ending.error) || ending.kind == Ending::Kind::Overrun)
            pause = longest_pause;
        const Loop::Time wait = up_to_a_third_more(std::exchange(pause, std::min(2 * pause, longest_pause)));
        if (co_await platform::network_change(wait)) {
            pause = first_pause;
            co_await sleep(network_settles);
        }
        story.tell(*tab, tab->t("log.reconnecting"), Level::System, LogKind::Connecting);
    }
}

} // namespace orvane_yorn::session
