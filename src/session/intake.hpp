#pragma once
#include "link/throttle.hpp"
#include "runtime/loop.hpp"

namespace orvane_yorn::session {

// The way into the core for what one server sends: in order, and some milliseconds at a time, so that the user and the
// other servers get their turn in between. A server that never stops gets a third of the time.
class Intake {
public:
    // False when more waits already than the memory should hold.
    [[nodiscard]] bool add(std::size_t bytes, Job job);

private:
    void work();

    std::deque<std::pair<std::size_t, Job>> waiting;
    std::size_t waiting_bytes = 0;
    std::chrono::nanoseconds worked{}; // since the others had their turn
    link::Throttle throttle{2500ms};
    Loop::Timer next_turn;
};

} // namespace orvane_yorn::session
