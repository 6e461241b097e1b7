#pragma once
#include "session/tab.hpp"

namespace orvane_yorn::session {

// The one place where a row from the server changes what a tab mirrors. True when a snapshot is due.
bool apply_core_notify(Tab& tab, const codec::ParsedCommand& item);
// After the last row of a line.
void finish_line(Tab& tab);

} // namespace orvane_yorn::session
