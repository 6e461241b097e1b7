#pragma once
#include "base/json.hpp"
#include "base/parts.hpp"
#include "i18n/i18n.hpp"
#include "link/connection.hpp"
#include "link/questions.hpp"

namespace orvane_yorn::session {

class Directory;

enum class State { Connecting, Connected, Reconnecting, Disconnected, Error };
// As the page reads it: "connecting", …
std::string_view name_of(State state);

// One server connection and what it mirrors of its server. Lives on the core.
class Tab : public Parts<Tab>, public std::enable_shared_from_this<Tab> {
public:
    Tab(Directory& directory, std::string id);
    ~Tab();

    // Sends the command at once. The answer is its rows, the server's error, or an error when `patience` runs out.
    Later<Result<Rows>> ask(const link::Command& command, Loop::Time patience = link::usual_patience);
    // The rows of one line from the server: each goes to the features, then to whoever asked.
    void deliver(const std::vector<codec::ParsedCommand>& rows);
    // The connection is gone; whoever asked gets this error.
    void lost(std::string why);

    // A closed tab is silent.
    void emit(std::string channel, const json& argument);
    std::string t(std::string_view key, const i18n::Values& values = {}) const;

    bool connected() const { return state == State::Connected; }
    bool busy() const { return connected() || state == State::Connecting || state == State::Reconnecting; }

    Directory& directory;
    const std::string id;
    std::string address;
    std::string label;
    std::string nickname;
    State state = State::Connecting;
    std::string error;
    bool closed = false;

    std::string server_name;
    std::string server_uid;
    Rows channels;
    Rows clients;
    Rows server_groups;
    Rows channel_groups;
    std::int64_t own_client_id = 0;
    std::int64_t own_channel_id = 0;
    std::vector<json> chat_messages;

    bool away = false;
    std::string away_message;
    bool input_muted = false;
    bool output_muted = false;

    std::shared_ptr<link::Connection> connection; // set while a server has accepted the client
    Tasks tasks;

private:
    link::Questions questions;
};

using TabRef = std::shared_ptr<Tab>;

} // namespace orvane_yorn::session
