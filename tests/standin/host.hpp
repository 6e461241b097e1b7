#pragma once
#include "runtime/wait.hpp"
#include "standin/file_port.hpp"
#include "standin/server.hpp"
#include "standin/world.hpp"

#include <random>

namespace orvane_yorn::standin {

// How long the answers to commands take, and the share that never comes. Those of `shuffled` overtake each other, and
// `in_parts` each row is a line of its own, a moment after the last. News never wait for answers.
struct Mood {
    Loop::Time least{0}, most{0};
    double lost = 0;
    bool shuffled = false;
    bool in_parts = false;
};

// A whole voice server on loopback: the world behind the wire side.
class Host {
public:
    explicit Host(Options options = {});
    Host(const Host&) = delete;

    // Closes the port and forgets who was there, without a word. `server.start()` comes back.
    void switch_off();

    World world;
    FilePort file_port{world};
    Server server;
    // Sees every line that a client sends.
    std::function<void(const std::string& line)> on_line;
    Mood mood;

private:
    void take(PeerId peer, const std::string& line);
    Task<> answer_later(std::vector<std::string> lines, PeerId peer, Loop::Time due);

    int client_of(PeerId peer);
    bool wants_encrypted_voice(PeerId peer) const;

    std::map<PeerId, int> seated;
    std::pair<PeerId, std::vector<std::string>>* answering = nullptr;
    Gate answers;
    std::mt19937 dice{1};
    Tasks tasks;
};

} // namespace orvane_yorn::standin
