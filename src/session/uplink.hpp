#pragma once
#include "link/connection.hpp"

#include <mutex>

namespace orvane_yorn::session {

// The way of the own voice from the encoder's thread to one connection. The core only sets the points.
class UplinkRoute {
public:
    // Frames for any other tab are dropped: the people whom a whisper names have their ids on one server.
    void lead_to(std::string tab_id, std::shared_ptr<link::Connection> connection);

    // On the encoder's thread.
    void send(const std::string& for_tab, protocol::Uplink frame);

private:
    std::mutex lock;
    std::string tab_id;
    std::shared_ptr<link::Connection> connection;
    std::optional<protocol::Uplink> owed_end; // of the burst that the connection is getting
};

} // namespace orvane_yorn::session
