#pragma once
#include "session/tab.hpp"

namespace orvane_yorn::session {

inline constexpr std::size_t longest_nickname = 30; // servers refuse longer ones

// Connects, and reconnects after a loss, until the connection has ended for good or the tab is closed.
Task<> run_tab(TabRef tab, link::ConnectParams params);

} // namespace orvane_yorn::session
