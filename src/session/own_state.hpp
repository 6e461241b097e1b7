#pragma once
#include "session/tab.hpp"

// What a server is to know of its user: muted, away, recording, nickname, badges, …
namespace orvane_yorn::session {

// Sends a "clientupdate". What is said later of its first property takes its place. That the user is muted, away or
// recording is said until the server takes it.
Later<Result<Rows>> update_self(Tab& tab, link::Command command);
// Says these properties, as the user wants it.
Later<Result<Rows>> tell_server(Tab& tab, link::Parameters properties);
// The same of the program's own accord: nobody is told when the server refuses it.
Later<Result<Rows>> tell_unasked(Tab& tab, link::Parameters properties);
// The tab's away state, without its message when that is too long for the server.
Task<> tell_away(TabRef tab);
// Whether the user has a microphone and speakers.
void tell_hardware(Tab& tab);
// Whether the user is a channel commander there; that outlasts a loss, as being away does.
struct Commander {
    bool is_on = false;
};
// After entering: a new session on the server knows nothing.
void tell_own_state(Tab& tab);

} // namespace orvane_yorn::session
