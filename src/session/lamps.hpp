#pragma once
#include "session/directory.hpp"

// Who is talking, as the voice engine reports it.
namespace orvane_yorn::session {

// On the tab that the user looks at, whichever server hears it.
void show_own_voice(Directory& directory);
void route_talk_event(Directory& directory, const voice::TalkEvent& event);
// Corrects the lamps whose event never came.
void reconcile_talk_lamps(Tab& tab);

} // namespace orvane_yorn::session
