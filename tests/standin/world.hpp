#pragma once
#include "base/parts.hpp"
#include "base/result.hpp"
#include "base/row.hpp"
#include "protocol/voice_frame.hpp"
#include "runtime/loop.hpp"
#include "standin/files.hpp"
#include "standin/music.hpp"
#include "standin/records.hpp"
#include "standin/rights.hpp"

#include <deque>
#include <functional>
#include <set>

namespace orvane_yorn::standin {

// The way to a client that is really there. Simulated people have none.
struct Seat {
    std::string public_key;
    std::function<void(std::string line)> say;
    std::function<void(const protocol::VoiceFrame&)> play;
    // The server is done with the client; what was said before still has to reach it.
    std::function<void()> hang_up;
};

struct Client {
    int id = 0;
    int channel = 0; // 0 until the server has admitted it
    Row row; // "client_…"
    std::set<int> subscribed;
    std::optional<Seat> seat;
    std::size_t voice_frames = 0; // how many it has sent
    std::map<std::string, std::size_t> said; // how many to whom: a channel, or the people of a whisper
    std::deque<Loop::Time> lately; // when it sent the commands of the last second

    bool sees(int channel_id) const { return channel_id == channel || subscribed.contains(channel_id); }
};

struct Channel {
    Row row; // "cid", "cpid", "channel_…"
    std::string description;
    std::string password; // hashed, as clients send it
};

// Why a client moved or left, by the server's numbers.
enum class Reason {
    Own = 0,
    Moved = 1,
    InView = 2,
    TimedOut = 3,
    ChannelKick = 4,
    Kick = 5,
    Ban = 6,
    Left = 8,
    Stopped = 11
};

inline constexpr int admin_group = 6, guest_group = 8;

// How many commands a client may send within a second; 0 is no limit. Those above the first are refused ("client is
// flooding"), and above the second the client's address is banned for a while.
struct Pace {
    int refused_above = 0, banned_above = 0;
    std::chrono::seconds ban{10};
};

// By the numbers that clients had: those that they have now, 0 for who has left.
using Renumbering = std::map<int, int>;

// What is kept by clients' numbers goes with them.
template <typename Value> void renumber(std::map<int, Value>& by_client, const Renumbering& changes)
{
    std::map<int, Value> kept;
    while (!by_client.empty()) {
        auto entry = by_client.extract(by_client.begin());
        const auto change = changes.find(entry.key());
        entry.key() = change == changes.end() ? entry.key() : change->second;
        if (entry.key() != 0)
            kept.insert(std::move(entry));
    }
    by_client = std::move(kept);
}

// name a=1 b=2|a=3 b=4; without a name, the rows of a reply.
std::string line_of(std::string_view name, const Rows& rows);
Rows rows_of(std::string_view line);
// The first row, with the properties of the second laid over it.
Row with(Row row, const Row& more);

// A voice server without a network: lines and voice in, lines and voice out, all on the caller's thread. It begins
// with the default channel "Lobby" (id 1) and nobody in it. Whoever arrives is a server admin, unless
// "virtualserver_default_server_group" says otherwise.
class World : public Parts<World> {
public:
    World();
    ~World() { drop_parts(); }

    // What a transport calls. The first line has to be "clientinit".
    int arrive(Seat seat);
    // One command, from a real client or in the name of a simulated one.
    void take(int client_id, std::string_view line);
    std::string names_of(const protocol::WhisperTargets& targets) const;
    // Hands the frame to those who may hear it.
    void take_voice(int client_id, protocol::VoiceFrame frame, const protocol::WhisperTargets& targets = {});
    void remove(int client_id, Reason reason, const Row& details = {});

    // What happens on the server. Whoever can see it is told.
    int add_channel(std::string name, int parent = 0, const Row& properties = {}, const Row& details = {});
    void edit_channel(int channel_id, const Row& properties, const Row& details = {});
    void move_channel(int channel_id, int parent, int below, const Row& details = {});
    void delete_channel(int channel_id, const Row& details = {});
    int add_person(std::string nickname, int channel_id = 1, const Row& properties = {});
    void move(int client_id, int channel_id, Reason reason = Reason::Own, const Row& details = {});
    void update(int client_id, const Row& properties);
    void subscribe(Client& viewer, const std::vector<int>& channel_ids, bool wanted);
    void stop(std::string_view message);
    // After a restart everybody who comes back has the number of somebody else.
    void shuffle_numbers();

    void tell(const Client& client, std::string_view name, const Rows& rows) const;
    // The same, as a part of the answer to a command.
    void answer(const Client& client, std::string_view name, const Rows& rows);
    // Every real client; with a channel, those who see into it.
    void tell_all(std::string_view name, const Row& row, int channel_id = 0) const;

    std::vector<int> real_clients() const;
    std::vector<int> clients_in(int channel_id) const;
    // 0 when there is none.
    int client_named(std::string_view nickname) const;
    int default_channel() const;
    bool is_within(int channel_id, int ancestor) const;
    Row listed(const Client& client) const;
    // With the counts and the uptime of this moment.
    Row variables() const;
    std::int64_t clock_ms() const;

    // Sees every command first, with its "return_code". True: it is dealt with, and the world does and says nothing.
    std::function<bool(Client& sender, std::string_view name, const Row& row)> script;
    // Commands of these names get this error, "clientinit" too.
    std::map<std::string, Error, std::less<>> refusals;
    Pace pace;
    // True while what is said belongs to the answer to a command, which a slow server gives later than its news.
    bool is_answering = false;
    std::vector<std::function<void(const Renumbering&)>> on_renumbered;

    Row server; // "virtualserver_…"
    std::string password; // hashed
    std::map<int, Channel> channels;
    std::map<int, Client> clients;
    Rows server_groups, channel_groups;
    std::map<int, Rows> conversations; // by channel; 0 is the server's
    // Else nobody can ask for them, and a message to a channel reaches the sender's own, whichever it names.
    bool keeps_conversations = false;
    Files files;
    Music music;
    // What a command's handler leaves to be done once its "error" line has gone out.
    std::vector<std::function<void()>> afterwards;
    Records records;
    Rights rights;
    std::int64_t clock_ahead_ms = 0;

private:
    void admit(Client& client, const Row& hello);
    Result<> check_hello(const Client& client, const Row& hello);
    Result<> check_pace(Client& sender);
    Row error_row(const Result<>& outcome) const;
    int first_channel(const Row& hello) const;
    void enter(Client& client, int channel_id);
    void show_channels(const Client& viewer, const std::vector<int>& channel_ids, bool shown) const;
    Client& new_client();
    int sibling_below(int parent, int above) const;
    void unlink(int channel_id);
    void link(int channel_id, int parent, int below);

    const std::int64_t started_ms;
    int highest_client = 0, last_person = 100, last_channel = 0;
    std::map<std::string, Loop::Time> banned_until; // by address
};

} // namespace orvane_yorn::standin
