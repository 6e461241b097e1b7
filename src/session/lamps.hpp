#pragma once
#include "session/directory.hpp"

// Who is talking, as the voice engine reports it.
namespace orvane_yorn::session {

void route_talk_event(Directory& directory, const voice::TalkEvent& event);
// Puts out the lamps whose stop event never came.
void reconcile_talk_lamps(Tab& tab);

} // namespace orvane_yorn::session
