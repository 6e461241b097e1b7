#pragma once
#include "session/tab.hpp"

namespace orvane_yorn::session {

// Plays the cue that a notification means, if any. Before the notification changes the tab's rows.
void queue_notify_sound(Tab& tab, const codec::ParsedCommand& item);

} // namespace orvane_yorn::session
