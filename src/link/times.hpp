#pragma once
#include "protocol/resender.hpp"

namespace orvane_yorn::link {

// All in real time: a connection's thread doesn't follow the core's clock.
struct Limits {
    protocol::Pace pace;
    std::chrono::milliseconds handshake{10'000}; // without the time for the puzzle
    std::chrono::milliseconds handshake_beside_others{4'000}; // while there is another address to try
    std::chrono::milliseconds entering{15'000};
    std::chrono::milliseconds goodbye{1000};
    // So much processor time a server may cause at a stretch; after that it gets a share of a core.
    std::chrono::milliseconds burst_of_work{2500};
};

} // namespace orvane_yorn::link
