#pragma once
#include "session/people.hpp"
#include "voice/voice.hpp"

// Who hears the user: everybody in the own channel, or those to whom they whisper. Menus, keys and plugins each say
// what they want and when that is over. The newest wish that lives counts, and once it has ended the one beneath it
// again.
namespace orvane_yorn::session {

class Directory;

// Somebody or a channel, as they were when the whisper began.
struct Listener {
    Person person;
    std::int64_t channel_id = 0;
    bool is_in_view = false;
};

struct Wish {
    std::string asker; // a new wish of theirs takes this one's place
    std::weak_ptr<Tab> tab; // all ids are those of that visit
    json record; // {"nickname", "label", …}, as the page shows it; null for what it doesn't show
    std::vector<Listener> listeners;
    std::string list_id; // whoever is on that list is meant, too
    std::string window; // while a key is down for it: whose page hears it being let go
    bool is_users_own = true; // and opens the microphone; a plugin only turns what the user says anyway
    bool ends_with_pause = false;
    bool rests = false; // a plugin's, while the user has the microphone on another server
    bool took_microphone = false; // from another server; nobody gets it afterwards
    protocol::WhisperTargets reached; // now
    bool was_heard = false; // as the user was told last

    bool is_shown() const { return !record.is_null(); }
};

// By their numbers on the wish's tab, which knows who that is.
void add_client(Wish& wish, std::int64_t client_id);
void add_channel(Wish& wish, std::int64_t channel_id);

// Its people and channels are looked up in the tree for as long as its key is down.
struct WhisperList {
    std::string label;
    std::string server_key; // where these are
    std::set<std::string, std::less<>> people; // by unique id
    std::vector<std::int64_t> channels;
};
using WhisperLists = std::map<std::string, WhisperList, std::less<>>; // by id

struct Whispers {
    std::vector<Wish> wishes; // the newest last
    WhisperLists lists; // those that have a key
    Wish chosen; // in a menu, not begun yet
    bool is_paused = false; // while the user looks at another server than the one that hears them
};

void begin_whisper(Directory& directory, Wish wish);
// Until that whisper begins, or the user pauses, nobody hears them.
void silence_before(Directory& directory, const std::string& asker);
// At once: by the hand or the word of whoever asked.
void end_whisper(Directory& directory, std::string_view asker);
// What was ended by anything else stays a whisper until the user pauses: half a sentence must not become open speech.
void let_whispers_fade(Directory& directory, const std::function<bool(const Wish&)>& have_ended);
// The user has paused, or sends without any gap, so that no pause can be waited for.
void end_with_pause(Directory& directory);
// The user has switched the microphone on there. Till then what was private elsewhere isn't said aloud here.
void leave_whispers_elsewhere(Tab& tab);
void set_whisper_lists(Directory& directory, WhisperLists lists);

bool is_whisper_key_down(const Directory& directory);

// Parts of `audio_changed`: what the voice engine is told, and then what the user is.
void aim_voice(Directory& directory, const TabRef& sender, voice::AudioView& view);
void tell_of_whisper(Directory& directory);
// All that this tab's server has given out will be given to others.
void forget_numbers(Tab& tab);

} // namespace orvane_yorn::session
