#pragma once
#include "protocol/packet.hpp"
#include "protocol/voice_frame.hpp"

#include <chrono>
#include <functional>
#include <memory>

// The wire side of a voice server, on loopback: it knows peers, lines and voice packets, and nothing of what they mean.
namespace orvane_yorn::standin {

using PeerId = int; // from 1, never used twice

struct Peer {
    std::string public_key;
    std::string unique_id;
    std::uint16_t client_id = 0; // as its latest packet carried it
};

// A voice or whisper packet from a client.
struct Spoken {
    std::uint16_t voice_id = 0;
    std::uint8_t codec = 0;
    bool reset_hint = false;
    bool encrypted = false;
    std::optional<protocol::WhisperTargets> whisper;
    std::vector<std::uint8_t> opus;
};

// The share of the packets, in each direction, that meet each fate.
struct Weather {
    double lost = 0;
    double doubled = 0;
    double reordered = 0;
};

enum class Agreement {
    Older, // "initivexpand"
    Newer, // "initivexpand2": the client's "licenseRootKey" must be `root_key()`
};

struct Options {
    std::uint16_t port = 0; // 0: a free one
    Agreement agreement = Agreement::Older;
    std::uint32_t puzzle_level = 100;
    std::chrono::milliseconds shortest_resend{100}, longest_resend{1000};
};

// 64 hexadecimal digits, the same for every stand-in.
std::string root_key();

// Lives on the thread that made it, and works while that thread's `ThreadLoop` turns: handlers are called there, so
// nobody needs a lock, and they may call anything here. Its resending and pings follow real time, whatever
// `loop.advance` does. Peers that are gone are ignored.
class Server {
public:
    // Throws when the port is taken.
    explicit Server(Options options = {});
    ~Server();

    std::uint16_t port() const;
    std::string address() const; // "127.0.0.1:PORT"

    // Each command once and in order, as it was sent. A peer's first one is "clientinit".
    std::function<void(PeerId, const std::string& line)> on_line;
    std::function<void(PeerId, const Spoken&)> on_voice;
    // A peer has acknowledged nothing for 30 seconds. Not called for `drop` and `stop`.
    std::function<void(PeerId)> on_gone;

    // Those that have agreed on keys.
    std::vector<PeerId> peers() const;
    std::optional<Peer> peer(PeerId id) const;

    // Compressed and split as needed, and sent until it is acknowledged.
    void send(PeerId id, std::string line);
    void send_voice(PeerId id, const protocol::VoiceFrame& frame, bool encrypted = false);
    // Nothing more comes from this peer. What was sent to it still arrives, and its goodbye is still acknowledged.
    void drop(PeerId id);
    // Whether all that was sent has been acknowledged, by those who haven't said goodbye.
    bool all_arrived() const;

    // Lines that match stay here from now on, while others overtake them. `release` sends them and ends that.
    void hold_back(std::function<bool(std::string_view line)> matches);
    void release();
    std::size_t held_back() const;

    // What happens to packets. `lose` sees each one, in both directions; true loses it.
    Weather weather;
    std::function<bool(const protocol::Header&)> lose;
    // Hears nothing and says nothing, but keeps its peers.
    bool silent = false;

    // Forgets all peers without a word; clients find the port closed. `start` comes back on the same port.
    void stop();
    void start();

    // For a server that breaks the rules. This one may change the answer to "clientinitiv".
    std::function<void(std::string& line)> tamper;
    // So many times, step 4 of the first handshake is answered with "start again".
    int restarts = 0;
    // One command packet with these flags, whatever it holds. With `flag::unencrypted` it goes once and takes no id.
    void send_packet(PeerId id, std::uint8_t flags, std::string_view payload);
    void send_datagram(PeerId id, std::string_view bytes);

private:
    class Inside;
    std::unique_ptr<Inside> inside;
};

} // namespace orvane_yorn::standin
