#pragma once
#include "session/tab.hpp"

namespace orvane_yorn::session {

// Connects, and reconnects after a loss, until the connection has ended for good or the tab is closed.
Task<> run_tab(TabRef tab, link::ConnectParams params);

} // namespace orvane_yorn::session
