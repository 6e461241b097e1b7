#pragma once
#include "standin/file_port.hpp"
#include "standin/server.hpp"
#include "standin/world.hpp"

namespace orvane_yorn::standin {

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

private:
    int client_of(PeerId peer);
    bool wants_encrypted_voice(PeerId peer) const;

    std::map<PeerId, int> seated;
};

} // namespace orvane_yorn::standin
