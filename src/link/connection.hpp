#pragma once
#include "base/result.hpp"
#include "codec/codec.hpp"
#include "protocol/voice_frame.hpp"
#include "resolve/resolve.hpp"
#include "runtime/task.hpp"

namespace orvane_yorn::link {

struct ClientVersion {
    std::string version, platform, sign;
};

// What the maker's forum has signed about the user.
struct ForumIdentity {
    std::string data;
    std::string proof;
};

// What one attempt needs. Passwords are as the user typed them.
struct ConnectParams {
    std::string address; // as typed: a host, a server nickname or a link
    std::string nickname;
    std::string identity_id; // of the stored record; "" when there is none
    std::string private_key;
    std::uint64_t key_offset = 0;
    bool use_forum_identity = false;
    // Filled in before each attempt. Nothing sends it yet: how a server wants to be shown it is unknown.
    std::optional<ForumIdentity> forum;
    std::string password;
    std::string default_channel; // "ch-N", "/N" or a path
    std::string channel_password;
    std::string privilege_key;
    std::string hardware_id;
    std::optional<ClientVersion> client_version; // in place of our own
    std::string license_root_key; // hexadecimal, in place of the usual one
};

// Whom a connection tells. Nothing is called after `close`, after `on_end`, or once the connection is let go.
struct Listener {
    // On the core: the rows of one line, from the answer to "clientinit" on. That answer is "initserver", or an
    // "error" line without a return code.
    std::function<void(codec::Line)> on_rows;
    // On the core: the address is unknown, the handshake failed, or the server fell silent.
    std::function<void(Error)> on_end;
    // On the transport thread; one call may still be under way when the connection is closed.
    std::function<void(const protocol::VoiceFrame&)> on_voice;
};

// How long a packet takes to the server and back, and how much that varies. 0 until it is known.
struct Ping {
    std::chrono::nanoseconds time{}, deviation{};
};

// One attempt to be on a server, from looking up its address to the goodbye.
class Connection {
public:
    virtual ~Connection() = default;

    // Where it leads, once its address has been looked up.
    virtual std::optional<resolve::Address> server() const { return {}; }
    virtual Ping ping() const { return {}; }
    // How long the server has answered without a gap.
    virtual std::chrono::milliseconds steady_for() const { return std::chrono::milliseconds::max(); }
    // One command line. Never waits.
    virtual void send(std::string line) = 0;
    // From any thread. Dropped unless the server has accepted the client.
    virtual void send_voice(protocol::Uplink frame) = 0;
    virtual void set_voice_encrypted(bool encrypted) = 0;
    // Stops at once in any state. An accepted client says goodbye first: the value comes when the server has
    // acknowledged that, or as false after a second. Keep the connection until then.
    virtual Later<bool> close(std::string quit_message) = 0;
};

// Starts an attempt; called on the core.
using Dial = std::function<std::shared_ptr<Connection>(ConnectParams, Listener)>;

} // namespace orvane_yorn::link
