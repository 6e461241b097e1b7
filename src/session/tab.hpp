#pragma once
#include "base/json.hpp"
#include "base/parts.hpp"
#include "i18n/i18n.hpp"
#include "link/command_queue.hpp"
#include "link/connection.hpp"
#include "runtime/outbox.hpp"
#include "tree/tree.hpp"

namespace orvane_yorn::session {

class Directory;

enum class State { Connecting, Connected, Reconnecting, Disconnected, Error };
// As the page reads it: "connecting", …
std::string_view name_of(State state);

// Of a line in a tab's event log.
enum class Level { Info, Warn, Error, System };

// What such a line tells of, as far as the user has switches for it.
enum class LogKind {
    Other,
    Poke,
    InView,
    InOwnChannel,
    MovedOrKicked,
    ServerMessage,
    ServerClosed,
    Connecting,
    Connected
};

struct MuteState {
    bool input_muted = false;
    bool output_muted = false;

    bool operator==(const MuteState&) const = default;
};

// One server connection and what it mirrors of its server. Lives on the core.
// Whoever changes its rows or fields calls `snapshot` afterwards.
class Tab : public tree::Mirror, public Parts<Tab>, public std::enable_shared_from_this<Tab> {
public:
    Tab(Directory& directory, std::string id);
    ~Tab();

    // The command's rows, the server's error, or an error when `patience` runs out. All commands take this way; one
    // that the user waits for passes those that say `is_by_itself`.
    Later<Result<Rows>> ask(link::Command command, Loop::Time patience = link::usual_patience);
    // The rows of one line from the server: each changes the mirror, then goes to the features, then to whoever asked.
    // Stops early when `may_go_on` says no.
    void deliver(const codec::Line& rows, const std::function<bool(const Row&)>& may_go_on = {});
    // Whether a command of that name still waits for its answer: its rows are on their way.
    bool awaits(std::string_view command_name) const { return commands.questions.awaits(command_name); }
    // The connection is gone; whoever asked gets this error.
    void lost();

    // A closed tab is silent. For a page that is behind only the last ones of each channel wait, and fewer while the
    // server never stops: they would hold up all windows.
    void emit(const std::string& channel, const json& argument, std::size_t most_waiting = 1000);
    // The same for an object, with the tab's "connectionId" added.
    void emit_own(const std::string& channel, json object, std::size_t most_waiting = 1000);
    // The same for what only the newest counts of. `write` makes it when the page is ready; null sends nothing.
    // `subject` tells apart what goes by one channel.
    void emit_latest(const std::string& channel, std::string_view subject, std::function<json(Tab&)> write,
                     Loop::Time rest = Outbox::usual_rest);
    // Tells the page what has changed of state, tree and server information; all three when forced. Cheap: the tree
    // is built when its turn comes.
    void snapshot(bool force = false);
    // A line for the page's event log; none is kept here. What others do on a server behind the one that the user looks
    // at is left out: it would drown all that concerns the user.
    void log(std::string text, Level level = Level::Info, LogKind kind = LogKind::Other, bool is_of_others = false);
    // Has the page play a sound cue, such as "channel.edited.self".
    void queue_sound(std::string_view key);
    std::string t(std::string_view key, const Values& values = {}) const;

    bool connected() const { return state == State::Connected; }
    bool busy() const { return connected() || state == State::Connecting || state == State::Reconnecting; }
    const std::string& server_title() const { return server_name.empty() ? address : server_name; }
    // As its server and its tree show it: whoever whispers there isn't muted.
    MuteState mute_state() const;
    bool input_muted() const;
    bool output_muted() const { return deafened || away; }
    bool viewer_deafened() const;
    std::optional<std::int64_t> server_uptime_seconds() const;

    Directory& directory;
    const std::string id;
    // Another one with each server that the tab enters, while it keeps the id; the same when a lost connection is
    // restored.
    const std::uint64_t visit;
    std::string address;
    std::string label;
    std::string nickname; // with which the connection was opened
    std::string identity_id; // and as whom, by the stored record
    std::string privilege_key;
    std::string channel_password; // the last that let the user into a channel
    State state = State::Connecting;
    std::string error;
    bool closed = false;
    bool reached_connected = false; // in the current attempt
    std::uint64_t connection_count = 0;

    std::string server_name;
    std::string server_version;
    std::string server_platform;
    std::string banner_url;
    std::string banner_link_url;
    std::string host_button_url;
    std::string host_button_icon_url;
    std::string host_button_tooltip;
    std::int64_t max_clients = 0;
    std::int64_t clients_online = 0;
    std::int64_t channels_online = 0;
    std::int64_t banner_mode = 2;
    std::int64_t banner_interval = 0;
    std::int64_t encryption_mode = 0;
    std::optional<std::pair<std::int64_t, Loop::Time>> uptime_mark; // the server's seconds, and when it told them

    std::vector<json> chat_messages; // of all chats, oldest first
    std::vector<json> pokes; // the last ones, oldest first
    struct ChatPartner {
        std::int64_t client_id = 0; // others get it when they have left
        Loop::Time told{}; // when the server said so
        bool is_guess = false; // it may be their script
    };
    std::map<std::string, ChatPartner, std::less<>> chat_partners; // by unique id, also those out of view
    bool keeps_conversations = false; // the server has one for each channel, also for those who aren't in it
    bool reads_in_own_channel = false; // whichever channel a text names: one for another has come back from there
    std::set<std::string> history_fetched; // chats whose history is not asked for again; emptied by "initserver"
    std::set<std::string> history_awaited; // those whose history is under way, unless they were cleared meanwhile

    bool away = false;
    std::string away_message;
    bool deafened = false; // by the user

    // What the server says while the client is entering or leaving, for the connection task.
    tree::Table pending_channels{"cid"};
    std::vector<std::pair<std::string, Level>> server_messages;
    std::optional<Row> self_leave; // the notification that removed the own client

    Loop::Time cues_quiet_until = Loop::Time::min();
    Loop::Time own_move_hold_until = Loop::Time::min();

    std::shared_ptr<link::Connection> attempt; // from dialling to the end of the attempt
    std::shared_ptr<link::Connection> connection; // the same, once the server has accepted the client
    Tasks tasks;

private:
    link::CommandQueue commands;
};

using TabRef = std::shared_ptr<Tab>;

} // namespace orvane_yorn::session
