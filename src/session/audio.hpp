#pragma once
#include "session/directory.hpp"

// Who hears the user follows from two values. The switch, `Directory::preferred.input_muted`, is moved by their hand
// alone. The place, `Directory::microphone`, is the server that hears them while it is on. Speakers off and being away
// close the microphone on their own tab, for as long as they last; a whisper leads it elsewhere, for as long as it
// does.
namespace orvane_yorn::session {

// As the user wants it, on the active tab, and remembered for the next start. Opening anything does nothing while they
// are away there.
void set_muted(Directory& directory, bool muted);
void set_deafened(Directory& directory, bool deafened);

// The user looks at that tab now.
void turn_to(Directory& directory, std::string id);
// Its server is about to let the user in.
void enter_place(Tab& tab);
// The user has left that server, or it has thrown them out. No other one gets the microphone by itself.
void leave_place(Tab& tab);
// Tells whoever hasn't muted that nobody hears them where they look.
void say_if_unheard(const Directory& directory);

// As the page shows it: "on" where the user is heard, or will be when the server is back, but "powerless" where they
// lack the talk power for it; "waits" where nobody hears them though they haven't muted; "off".
std::string_view microphone_of(const Tab& tab);

// The user's other connections to that server, as this one sees them: nobody wants to hear themself.
std::vector<std::int64_t> own_others(const Tab& tab);

// Works out who hears the user, and tells the voice engine, the page and the servers. After every change of tabs,
// states, microphone, speakers, whispers or being away.
void audio_changed(Directory& directory);
// Shows the tab's mute flags on the page and tells them to its server.
void sync_audio_flags_to(Tab& tab);
// For what must be seen without looking for it.
void notify(const Directory& directory, const std::string& message);

PreferredAudio load_preferred_audio(store::Store& store);
// No voice comes from this tab's connection or goes to it any more.
void drop_voice(Tab& tab);

} // namespace orvane_yorn::session
