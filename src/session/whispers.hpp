#pragma once
#include "session/people.hpp"
#include "voice/voice.hpp"

// Who hears the user while they whisper. Menus, keys and plugins each say what they want, and when that is over. The
// newest wish counts, and once it has ended the one beneath it again; without any the user speaks openly. Whoever has
// gone stays gone: nobody hears the rest until the user ends the whisper.
namespace orvane_yorn::session {

class Directory;

struct Listener {
    std::int64_t id = 0;
    bool is_channel = false;
    std::optional<std::string> identity; // the number may go to the next who comes; nothing for somebody out of view
};

struct Wish {
    std::string asker; // a new wish of theirs takes this one's place
    std::weak_ptr<Tab> tab; // all ids are those of that visit
    json record; // {"nickname", "label", …}, as the page shows it; null for what it doesn't show
    std::vector<Listener> listeners;
    std::string list_id; // whoever is on that list is meant, too
    std::string window; // while a key is down for it: whose page hears it being let go
    bool is_users_own = true; // and opens the microphone; a plugin only turns what the user says anyway

    bool is_shown() const { return !record.is_null(); }
};

// By their numbers on the wish's tab, which knows who that is.
void add_client(Wish& wish, std::int64_t client_id);
void add_channel(Wish& wish, std::int64_t channel_id);

// Its people and channels are looked up in the tree when its key goes down.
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
    std::string awaited; // who is about to ask for one; nobody hears the user until then
};

void begin_whisper(Directory& directory, Wish wish);
void await_whisper(Directory& directory, std::string asker);
// By the hand or the word of whoever asked. Those who heard the user before hear them again.
void end_whisper(Directory& directory, std::string_view asker);
// Whoever switches the microphone on is to be heard: what reaches nobody, and has no key that is down, is over.
void end_unheard_whispers(Directory& directory);
// Its key or its page is gone: half a sentence must not become open speech.
void lose_whispers(Directory& directory, const std::function<bool(const Wish&)>& are_lost);
void set_whisper_lists(Directory& directory, WhisperLists lists);

bool is_whisper_key_down(const Directory& directory);

// Parts of `audio_changed`, and of leaving a server: whether the user was whispering there.
void forget_lost_listeners(Directory& directory);
const Wish* newest_whisper(const Directory& directory);
protocol::WhisperTargets targets_of(const Wish& wish);
voice::WhisperView view_of_whisper(const Directory& directory);
bool end_whispers_on(const Tab& tab);

} // namespace orvane_yorn::session
