#pragma once
#include "session/tab.hpp"

namespace orvane_yorn::session {

inline constexpr std::size_t longest_nickname = 30; // servers refuse longer ones

// Of a tab that was opened when the program started: the network may come later, so a failure to reach the server is
// like a loss, from the first attempt on.
struct Patience {
    bool waits_for_server = false;
};

// Why the last connection ended, as the user was told.
struct LastWords {
    std::string title;
    std::string message;
    bool is_password_wrong = false; // the server's
};

// Connects, and reconnects after a loss, until the connection has ended for good or the tab is closed.
Task<> run_tab(TabRef tab, link::ConnectParams params);

} // namespace orvane_yorn::session
