#pragma once
#include "session/tab.hpp"

namespace orvane_yorn::session {

// How an attempt ended.
struct Ending {
    enum class Kind {
        Failed, // not reached, refused, or fallen silent
        Removed, // by the server: see the tab's `self_leave`
        Overrun, // the server asked too much of this program
    };

    Kind kind;
    Error error;
};

// One time on a server: dials, enters, and keeps the tab going until the connection ends. The tab has no connection
// afterwards, and still shows what it mirrored.
Task<Ending> run_link(TabRef tab, link::ConnectParams params);

// The name to come back with: the one that the user has given themself on the server, not what the server made of it.
std::string chosen_nickname(Tab& tab);

} // namespace orvane_yorn::session
