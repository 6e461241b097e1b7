#pragma once
#include "session/tab.hpp"

// Queries whose answer is several rows, or comes as notifications.
namespace orvane_yorn::session {

// Sends the command at once, as `Tab::ask` does. A server that has nothing or not all to list has answered all the
// same, unless the command has its own rule for that. A row that comes twice counts once.
Task<Result<Rows>> collect(Tab& tab, link::Command command, Loop::Time patience);

// Such a rule, for the lists of music bots: their servers have other words for an empty or a shortened one.
bool is_empty_or_shortened(const Error& refusal);

// Later rows win.
Row merge_rows(const Rows& rows);

} // namespace orvane_yorn::session
