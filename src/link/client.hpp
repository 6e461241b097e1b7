#pragma once
#include "link/handshake.hpp"
#include "link/times.hpp"
#include "protocol/voice_packet.hpp"

namespace orvane_yorn::link {

// The client's side of one connection, from the first packet to the goodbye. It has no socket, thread or clock.
class Client {
public:
    using Moment = protocol::Moment;

    struct Outside {
        protocol::Endpoint::Transmit transmit;
        // Takes long: the solution is handed to `solved` later.
        std::function<void(protocol::Puzzle)> solve;
        std::function<void(const protocol::VoiceFrame&)> on_voice;
    };

    Client(ConnectParams params, Limits limits, Outside outside, Moment now);

    void receive(std::string_view datagram, Moment now);
    void solved(std::optional<std::string> solution, Moment now);
    void port_is_closed();
    bool is_in_doubt(Moment now) const { return endpoint.is_in_doubt(now); }
    const protocol::RoundTrip& round_trip() const { return endpoint.round_trip(); }
    void moved(Moment now) { endpoint.moved(now); }
    // What the server said after the key agreement. Lines that nobody takes make the server wait.
    std::optional<codec::Line> next_line(Moment now);

    // Both are dropped unless the server has accepted the client.
    void send(std::string line);
    void send_voice(const protocol::Uplink& frame, bool encrypted);
    void leave(const std::string& quit_message, Moment now);

    // Sends what is due, and tells when to be called again.
    Moment tick(Moment now);

    bool is_accepted() const { return stage == Stage::Accepted; }
    bool is_leaving() const { return stage == Stage::Leaving; }
    // Set once it is over.
    const std::optional<Result<>>& outcome() const { return end; }

private:
    enum class Stage { AskingForCookie, AskingForPuzzle, Solving, AskingForKeys, Entering, Accepted, Leaving };

    void ask(Stage next, std::string_view payload, Moment when);
    void on_init(std::string_view payload, Moment now);
    void on_puzzle(std::string_view step_3, Moment now);
    void on_keys(const codec::ParsedCommand& answer, Moment now);
    void on_accepted(const Row& server);
    void check_limits(Moment now);
    void finish(Result<> how);

    const ConnectParams params;
    const Limits limits;
    const Outside outside;
    const Chance chance = Chance::fresh();
    const std::uint32_t version;
    const Result<identity::Identity> identity;

    Stage stage = Stage::AskingForCookie;
    std::optional<Result<>> end;
    Moment deadline;

    std::string question; // the init packet that is repeated until it is answered
    Moment ask_again;
    int times_asked = 0;
    bool has_asked_for_keys = false;
    std::string puzzle_step;
    protocol::Clock::duration time_left{}; // while the puzzle is solved
    std::uint32_t levels_left = protocol::highest_puzzle_level; // for all puzzles together

    protocol::Endpoint endpoint;
    protocol::VoiceWriter voice;
};

} // namespace orvane_yorn::link
