/*
 * Keeps the whisper wishes of all tabs: who asked, on which tab, and which clients and channels
 * are to hear it. A caller fills a wish with add_client and add_channel and hands it to
 * begin_whisper, which adds the stored list's members, drops lost listeners and replaces the
 * asker's earlier wish. newest_whisper then picks the one that counts, and targets_of and
 * view_of_whisper turn it into ids and a view. end_unheard_whispers, forget_lost_listeners and
 * end_whispers_on don't call audio_changed themselves.
 */
#include "session/whispers.hpp"

#include "base/payload.hpp"
#include "base/text.hpp"
#include "session/audio.hpp"
#include "session/people.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

// As the page writes it into the targets of a list.
std::string server_key(const Tab& tab)
{
    const std::string unique_id = trimmed(tab.server_uid);
    // The prefixes keep the two kinds of key apart. The address, in lower case, stands in only
    // while the server's unique id is empty.
    return unique_id.empty() ? "addr:" + lower(trimmed(tab.address)) : "uid:" + unique_id;
}

std::optional<std::string> identity_of(const Tab& tab, bool is_channel, std::int64_t id)
{
    const Row* row = (is_channel ? tab.channels : tab.clients).find(id);
    // Nothing means that there is no such row now, which forget_lost_listeners compares with what
    // was noted when the listener was added.
    return row ? std::optional(arg(*row, "client_unique_identifier")) : std::nullopt;
}

void add(Wish& wish, bool is_channel, std::int64_t id)
{
    const TabRef tab = wish.tab.lock();
    // Clients and channels are numbered separately, so client 5 and channel 5 are two listeners.
    const bool is_known = std::ranges::any_of(
        wish.listeners, [&](const Listener& it) { return it.is_channel == is_channel && it.id == id; });
    if (!is_known)
        wish.listeners.push_back({id, is_channel, tab ? identity_of(*tab, is_channel, id) : std::nullopt});
}

// Wherever they are connected: what is left of a lost connection stands in the tree beside the new one.
void add_people(Wish& wish, const Tab& tab, const std::set<std::string, std::less<>>& unique_ids)
{
    // Somebody connected twice becomes two listeners. The own client and scripts are passed over.
    for (const Row& client : tab.clients)
        if (const std::int64_t id = tab.clients.id_of(client); id != tab.own_client_id && !is_script(client)
            && unique_ids.contains(arg(client, "client_unique_identifier")))
            add_client(wish, id);
}

void add_all_on(const WhisperList& list, Wish& wish)
{
    const TabRef tab = wish.tab.lock();
    // The people and channels of a list belong to one server; on a tab of another the list adds
    // nobody.
    if (!tab || list.server_key != server_key(*tab))
        return;
    add_people(wish, *tab, list.people);
    for (const std::int64_t id : list.channels)
        if (tab->channels.find(id))
            add_channel(wish, id);
}

void forget_lost_listeners(Wish& wish)
{
    const TabRef tab = wish.tab.lock();
    // Without a connection the ids mean nothing, so all listeners go.
    if (!tab || !tab->connected())
        return wish.listeners.clear();
    // Gathered before anything is erased, because the old listeners are the only source of these
    // identities. If client 5 has come back as 9, then 9 is added, and 5 goes once its row is
    // missing or belongs to somebody else.
    std::set<std::string, std::less<>> people;
    for (const Listener& it : wish.listeners)
        people.insert(it.identity.value_or(""));
    people.erase("");
    add_people(wish, *tab, people);
    std::erase_if(wish.listeners,
                  [&](const Listener& it) { return it.identity != identity_of(*tab, it.is_channel, it.id); });
}

std::string name_of(const Wish& wish)
{
    const std::string nickname = text(wish.record, "nickname");
    return nickname.empty() ? text(wish.record, "label") : nickname;
}

void warn(const Directory& directory, const char* code, const std::string& message)
{
    directory.outbox.emit("voice:on-whisper-error", {{"code", code}, {"message", message}, {"targetCount", 0}});
}

void warn_of_nobody(const Directory& directory)
{
    warn(directory, "list_empty", directory.texts.t("error.whisperListEmpty"));
}

// What the user is told of a whisper that they have just begun.
void tell_of_beginning(const Directory& directory, const Wish& wish)
{
    const i18n::Texts& texts = directory.texts;
    // Only the first hindrance is told: nobody to hear it, then a closed microphone, then none at
    // all. The log line is for whispers without a window.
    if (wish.listeners.empty())
        return warn_of_nobody(directory);
    if (directory.transmit.empty())
        return warn(directory, "mic_muted", texts.t("event.whisperMicMuted"));
    if (!directory.hardware.microphone)
        return warn(directory, "no_microphone", texts.t("whisper.silent"));
    const char* entry = wish.listeners.front().is_channel ? "context.channel.whisper" : "context.user.whisper";
    if (wish.window.empty())
        directory.find(directory.transmit)
            ->log(texts.t("whisper.begun", {{"name", name_of(wish)}, {"entry", texts.t(entry)}}));
}

} // namespace

void add_client(Wish& wish, std::int64_t client_id)
{
    // targets_of narrows these ids to 16 bits. Without the check, 65541 would reach client 5.
    if (client_id >= 0 && client_id <= UINT16_MAX)
        add(wish, false, client_id);
}

void add_channel(Wish& wish, std::int64_t channel_id)
{
    add(wish, true, channel_id);
}

void begin_whisper(Directory& directory, Wish wish)
{
    auto& [wishes, lists, chosen, awaited] = directory.whispers;
    auto is_theirs = [&](const Wish& before) { return before.asker == wish.asker; };
    // The members are read from the list at this moment, before lost listeners are dropped, so
    // they go through the same test as the others.
    if (const auto list = lists.find(wish.list_id); list != lists.end())
        add_all_on(list->second, wish);
    forget_lost_listeners(wish);
    // An earlier one goes on.
    if (wish.listeners.empty() && wish.list_id.empty() && std::ranges::any_of(wishes, is_theirs))
        return warn_of_nobody(directory);
    // An asker keeps one wish at most. newest_whisper searches from the back, so a wish put at the
    // front is found last.
    std::erase_if(wishes, is_theirs);
    // What isn't shown is for all speech that nothing else is wished for.
    wishes.insert(wish.is_shown() ? wishes.end() : wishes.begin(), wish);
    awaited.clear();
    audio_changed(directory);
    if (wish.is_users_own)
        tell_of_beginning(directory, wish);
}

void await_whisper(Directory& directory, std::string asker)
{
    // Nothing is left to wait for when the asker's wish is already there. Only one asker is
    // awaited at a time; a later call replaces the one before.
    if (std::ranges::count(directory.whispers.wishes, asker, &Wish::asker) > 0)
        return;
    directory.whispers.awaited = std::move(asker);
    audio_changed(directory);
}

void end_whisper(Directory& directory, std::string_view asker)
{
    auto& [wishes, lists, chosen, awaited] = directory.whispers;
    const auto wish = std::ranges::find(wishes, asker, &Wish::asker);
    // Read before the erase, which makes the iterator invalid. The user is told only when a shown
    // wish of somebody else ends, no other whisper takes its place and a tab is still
    // transmitting.
    const bool is_others_word = wish != wishes.end() && wish->is_shown() && !wish->is_users_own;
    if (wish != wishes.end())
        wishes.erase(wish);
    if (awaited == asker)
        awaited.clear();
    audio_changed(directory);
    if (is_others_word && !newest_whisper(directory) && !directory.transmit.empty())
        notify(directory, directory.texts.t("log.whisperOver"));
}

void end_unheard_whispers(Directory& directory)
{
    // A wish with a window stays even when nobody hears it, and still counts as a held key.
    std::erase_if(directory.whispers.wishes,
                  [](const Wish& wish) { return wish.is_users_own && wish.listeners.empty() && wish.window.empty(); });
}

void lose_whispers(Directory& directory, const std::function<bool(const Wish&)>& are_lost)
{
    bool is_news = false;
    // Lost wishes are emptied, not erased: newest_whisper can still return one, and its targets
    // are then empty. However many are lost, one warning is sent.
    for (Wish& wish : directory.whispers.wishes) {
        if (!are_lost(wish))
            continue;
        // The sign that shows it ends it from now on.
        wish.window.clear();
        wish.list_id.clear();
        wish.record.erase("listId");
        wish.listeners.clear();
        is_news = true;
    }
    audio_changed(directory);
    if (is_news)
        warn(directory, "key_lost", directory.texts.t("whisper.lost"));
}

void set_whisper_lists(Directory& directory, WhisperLists lists)
{
    // The new lists must be in place first, as the test below looks a wish's list up in them.
    directory.whispers.lists = std::move(lists);
    lose_whispers(directory, [&](const Wish& wish) {
        return !wish.list_id.empty() && !directory.whispers.lists.contains(wish.list_id);
    });
}

bool is_whisper_key_down(const Directory& directory)
{
    // An awaited whisper counts as well, so the key is down even before its wish has arrived.
    return !directory.whispers.awaited.empty()
        || std::ranges::any_of(directory.whispers.wishes, [](const Wish& wish) { return !wish.window.empty(); });
}

void forget_lost_listeners(Directory& directory)
{
    for (Wish& wish : directory.whispers.wishes) {
        // Remembered so that the warning comes once, when the last listener goes, and not again on
        // each later call.
        const bool was_heard = !wish.listeners.empty();
        forget_lost_listeners(wish);
        if (was_heard && wish.listeners.empty() && wish.is_shown())
            warn(directory, "nobody_left", directory.texts.t("whisper.unheard", {{"name", name_of(wish)}}));
    }
}

const Wish* newest_whisper(const Directory& directory)
{
    const TabRef place = directory.find(directory.microphone);
    // The user's own wishes count on whichever tab they are; those of others only on the tab that
    // has the microphone.
    auto counts = [&](const Wish& wish) { return wish.is_users_own || wish.tab.lock() == place; };
    const std::vector<Wish>& wishes = directory.whispers.wishes;
    const auto newest = std::ranges::find_if(wishes.rbegin(), wishes.rend(), counts);
    // Points into the vector of wishes, so it must not be used after one is added or erased.
    return newest == wishes.rend() ? nullptr : &*newest;
}

protocol::WhisperTargets targets_of(const Wish& wish)
{
    protocol::WhisperTargets targets;
    for (const Listener& it : wish.listeners)
        if (it.is_channel)
            targets.channels.push_back(std::uint64_t(it.id));
        else
            targets.clients.push_back(std::uint16_t(it.id));
    return targets;
}

voice::WhisperView view_of_whisper(const Directory& directory)
{
    const Wish* wish = newest_whisper(directory);
    if (!wish || !wish->is_shown())
        return {.target = directory.whispers.chosen.record};
    // Where the user is away, or has switched the speakers off, the microphone is closed.
    const TabRef tab = wish->tab.lock();
    // With the output muted the whisper is still shown as held, but reaches nobody.
    const protocol::WhisperTargets targets =
        tab && tab->output_muted() ? protocol::WhisperTargets() : targets_of(*wish);
    json target = wish->record;
    // The current listeners replace whatever ids the record was made with.
    target["clientIds"] = targets.clients;
    target["channelIds"] = targets.channels;
    return {.target = std::move(target), .is_held = true, .opens_microphone = wish->is_users_own};
}

bool end_whispers_on(const Tab& tab)
{
    bool was_private = false;
    std::erase_if(tab.directory.whispers.wishes, [&](const Wish& wish) {
        // An expired pointer gives null and matches no tab, so this has to run while the tab is
        // still owned.
        const bool is_over = wish.tab.lock().get() == &tab;
        // Set inside the test because the wish is gone afterwards; the caller learns whether one
        // of the user's own was among those ended.
        was_private |= is_over && wish.is_users_own;
        return is_over;
    });
    return was_private;
}

} // namespace orvane_yorn::session
