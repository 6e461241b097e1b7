#pragma once
#include "session/tab.hpp"

// Servers refuse commands that come too quickly, and ban who goes on all the same.
namespace orvane_yorn::session {

// Sends the command at once, as `Tab::ask` does. Refused for its pace it is sent again after the pause that the server
// asks for, one after another with whatever else was refused or comes meanwhile. That ends with the connection, when
// `is_wanted` says no, and after half a minute: then the refusal is the answer.
Task<Result<Rows>> ask_patiently(Tab& tab, link::Command command, Loop::Time patience = link::usual_patience,
                                 std::function<bool()> is_wanted = {});

} // namespace orvane_yorn::session
