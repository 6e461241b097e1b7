#pragma once
#include "session/directory.hpp"

// Mute, deafen and away belong to each tab, and at most one tab has an open microphone.
namespace orvane_yorn::session {

// For the active tab, and remembered for the next start. Opening anything does nothing while the user is away.
void set_muted(Directory& directory, bool muted);
void set_deafened(Directory& directory, bool deafened);

// Mutes microphone and speakers of a tab that goes away, and saves how they were.
void apply_away_audio(Tab& tab);
// Puts that back. With `force` an open microphone closes the other tabs'; without, it stays closed when another one
// is open, and a tab that saved nothing is left alone.
void restore_away_audio(Tab& tab, bool force);

// Shows the tab's mute flags on the page and tells them to its server.
void sync_audio_flags_to(Tab& tab);
// Works out which tab transmits, and what the voice engine is to do. After every change of tabs, states or flags.
void audio_changed(Directory& directory);

PreferredAudio load_preferred_audio(store::Store& store);
// The tab's connection has ended for good. Whoever it took the open microphone from gets that back: at once when it
// never stood or the user goes back there, else when they turn to that tab. They may be in the middle of a sentence.
void return_microphone(Tab& tab, bool at_once = true);
void turn_microphone_to(Tab& tab);
// For whoever begins to whisper there: a server that is still being entered doesn't get the microphone any more.
void keep_microphone(Tab& tab);
// For a tab that is about to join the list.
void set_first_audio_flags(Tab& tab, bool beside_others);
// No voice comes from this tab's connection or goes to it any more.
void drop_voice(Tab& tab);

} // namespace orvane_yorn::session
