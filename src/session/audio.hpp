#pragma once
#include "session/directory.hpp"

// One microphone for all tabs: `Directory::microphone`. Speakers and being away belong to each tab, and close it there.
namespace orvane_yorn::session {

// For the active tab, and remembered for the next start. Opening anything does nothing while the user is away.
void set_muted(Directory& directory, bool muted);
void set_deafened(Directory& directory, bool deafened);

// Shows the tab's mute flags on the page and tells them to its server.
void sync_audio_flags_to(Tab& tab);
// Works out which tab transmits, what the voice engine is to do, and whom else the change concerns. After every change
// of tabs, states, microphone, speakers or being away.
void audio_changed(Directory& directory);

PreferredAudio load_preferred_audio(store::Store& store);
// For a tab that is about to join the list.
void set_first_audio_flags(Tab& tab, bool takes_microphone);
// Its server has let the user in, so nobody gets the microphone back; or it hasn't.
void keep_microphone(Tab& tab);
void return_microphone(Tab& tab);
// Tells whoever hasn't muted that nobody hears them on the server that they look at: once, until that changes.
void say_if_microphone_waits(const Directory& directory);
// No voice comes from this tab's connection or goes to it any more.
void drop_voice(Tab& tab);

} // namespace orvane_yorn::session
