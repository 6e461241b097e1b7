#pragma once
#include "link/connection.hpp"

#include <mutex>

namespace orvane_yorn::session {

// The way of the own voice from the encoder's thread to one connection. The core only sets the points.
class UplinkRoute {
public:
    // Without a connection frames are dropped. Whisper targets are ids of one server, and on any other they name
    // strangers: whispers pass only with `may_whisper`, and only to the tab that their burst began on.
    void lead_to(std::string tab_id, std::shared_ptr<link::Connection> connection, bool may_whisper);
    // The next whisper frame begins a burst, even if the end of the last one never came.
    void end_burst();

    // On the encoder's thread.
    void send(protocol::Uplink frame);

private:
    std::mutex lock;
    std::string tab_id;
    std::shared_ptr<link::Connection> connection;
    bool may_whisper = false;
    std::optional<std::string> burst_tab_id;
    std::optional<protocol::Uplink> owed_end; // of the burst that the connection is getting
};

} // namespace orvane_yorn::session
