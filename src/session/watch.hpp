#pragma once
#include "session/tab.hpp"

namespace orvane_yorn::session {

// Gathers rows from the server for as long as it is held, also those that come after the "error" line of the command
// that brings them. Begin it before the command is sent.
struct Watch {
    using Test = std::function<bool(const codec::ParsedCommand&)>;

    const Test wants;
    const Test is_last;
    Rows rows;
    std::size_t bytes = 0;
    bool over = false;
    Later<bool> end = {};
};

// The row for which `is_last` holds ends it, whether it is a wanted one or not. Without such a test the first row is
// enough for whoever waits, and further ones are gathered all the same.
std::shared_ptr<Watch> watch(Tab& tab, Watch::Test wants, Watch::Test is_last = {});

// Waits for its end. False when the time runs out first, the connection ends, or the server sends too much. Once only.
Task<bool> ended(std::shared_ptr<Watch> watch, Loop::Time patience);

// Every row from the server.
void feed_watches(Tab& tab, const codec::ParsedCommand& item);
void end_watches(Tab& tab);

} // namespace orvane_yorn::session
