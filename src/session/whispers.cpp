#include "session/whispers.hpp"

#include "base/payload.hpp"
#include "base/text.hpp"
#include "session/audio.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

// As the page writes it into the targets of a list.
std::string server_key(const Tab& tab)
{
    const std::string unique_id = trimmed(tab.server_uid);
    return unique_id.empty() ? "addr:" + lower(trimmed(tab.address)) : "uid:" + unique_id;
}

void add(protocol::WhisperTargets& targets, std::int64_t client_id)
{
    if (client_id >= 0 && client_id <= UINT16_MAX && std::ranges::count(targets.clients, client_id) == 0)
        targets.clients.push_back(std::uint16_t(client_id));
}

// Wherever they are connected: what is left of a lost connection stands in the tree beside the new one.
void add_people(const std::set<std::string, std::less<>>& unique_ids, const Tab& tab, protocol::WhisperTargets& targets)
{
    for (const Row& client : tab.clients)
        if (const std::int64_t id = tab.clients.id_of(client);
            id != tab.own_client_id && unique_ids.contains(arg(client, "client_unique_identifier")))
            add(targets, id);
}

void add_all_on(const WhisperList& list, const Tab& tab, protocol::WhisperTargets& targets)
{
    if (list.server_key != server_key(tab))
        return;
    add_people(list.people, tab, targets);
    for (const std::int64_t id : list.channels)
        if (tab.channels.find(id))
            targets.channels.push_back(std::uint64_t(id));
}

bool is_named(const Person& person)
{
    return !person.unique_id.empty() || person.database_id > 0;
}

// Of some nothing but a number is known. The next who comes, or is made, may get it: it is good until something happens
// to it.
bool is_lost(const Listener& listener, const Tab& tab)
{
    if (is_named(listener.person))
        return false;
    const bool is_in_view = listener.channel_id > 0 ? tab.channels.find(listener.channel_id) != nullptr
                                                    : tab.clients.find(listener.person.client_id) != nullptr;
    return is_in_view != listener.is_in_view;
}

void look_up(Wish& wish, const Whispers& whispers)
{
    wish.reached = {};
    const TabRef tab = wish.tab.lock();
    if (!tab || tab->closed)
        return;
    std::erase_if(wish.listeners, [&](const Listener& it) { return is_lost(it, *tab); });
    for (Listener& listener : wish.listeners) {
        if (listener.channel_id > 0)
            wish.reached.channels.push_back(std::uint64_t(listener.channel_id));
        else if (!listener.person.unique_id.empty())
            add_people({listener.person.unique_id}, *tab, wish.reached);
        else if (const Result<std::int64_t> client = client_now(*tab, listener.person))
            add(wish.reached, listener.person.client_id = *client);
    }
    if (const auto list = whispers.lists.find(wish.list_id); list != whispers.lists.end())
        add_all_on(list->second, *tab, wish.reached);
}

bool reaches_somebody(const Wish& wish)
{
    return wish.reached != protocol::WhisperTargets();
}

std::string name_of(const Wish& wish)
{
    const std::string nickname = text(wish.record, "nickname");
    return nickname.empty() ? text(wish.record, "label") : nickname;
}

std::string_view menu_entry(const Wish& wish)
{
    return wish.reached.channels.empty() ? "context.user.whisper" : "context.channel.whisper";
}

void warn(const Directory& directory, const json& event)
{
    directory.outbox.emit("voice:on-whisper-error", event);
}

void warn_of_nobody(const Directory& directory)
{
    warn(directory,
         {{"code", "list_empty"}, {"message", directory.texts.t("error.whisperListEmpty")}, {"targetCount", 0}});
}

void warn_of_silence(const Directory& directory)
{
    warn(directory, {{"code", "no_microphone"}, {"message", directory.texts.t("whisper.silent")}});
}

// The newest that counts; null when there is none.
Wish* newest_wish(Directory& directory, bool is_shown)
{
    std::vector<Wish>& wishes = directory.whispers.wishes;
    const auto newest = std::ranges::find_if(
        wishes.rbegin(), wishes.rend(), [&](const Wish& wish) { return !wish.rests && wish.is_shown() >= is_shown; });
    return newest == wishes.rend() ? nullptr : &*newest;
}

void end_whispers(Directory& directory, const std::function<bool(const Wish&)>& are_over)
{
    std::vector<Wish>& wishes = directory.whispers.wishes;
    // Not by the hand of whoever goes on speaking, and now openly.
    const bool is_news = std::ranges::any_of(wishes, [&](const Wish& wish) {
        return wish.is_shown() && (wish.ends_with_pause || !wish.is_users_own) && are_over(wish);
    });
    const bool took_microphone =
        std::ranges::any_of(wishes, [&](const Wish& wish) { return wish.took_microphone && are_over(wish); });
    const bool was_private = newest_wish(directory, true) != nullptr;
    if (std::erase_if(wishes, are_over) == 0)
        return;
    const bool is_open = !newest_wish(directory, true);
    // Open speech goes on where the user looks and has spoken openly, or nowhere.
    std::vector<std::string>& microphone = directory.microphone;
    const bool is_elsewhere =
        !microphone.empty() && (took_microphone || (was_private && microphone.back() != directory.active));
    if (is_open && is_elsewhere)
        microphone.clear();
    audio_changed(directory);
    if (is_open && is_elsewhere)
        return say_if_microphone_waits(directory);
    if (const TabRef sender = directory.find(directory.transmit); is_news && sender && is_open) {
        sender->log(sender->t("log.whisperOver"));
        sender->queue_sound("microphone.activated");
    }
}

} // namespace

void add_client(Wish& wish, std::int64_t client_id)
{
    const TabRef tab = wish.tab.lock();
    const Row* client = tab ? tab->clients.find(client_id) : nullptr;
    Listener& listener = wish.listeners.emplace_back();
    listener = {.person = {.client_id = client_id}, .is_in_view = client != nullptr};
    if (client)
        listener.person = {.client_id = client_id,
                           .unique_id = arg(*client, "client_unique_identifier"),
                           .database_id = num(*client, "client_database_id")};
}

void add_channel(Wish& wish, std::int64_t channel_id)
{
    const TabRef tab = wish.tab.lock();
    wish.listeners.push_back({.channel_id = channel_id, .is_in_view = tab && tab->channels.find(channel_id)});
}

void begin_whisper(Directory& directory, Wish wish)
{
    std::vector<Wish>& wishes = directory.whispers.wishes;
    auto is_theirs = [&](const Wish& before) { return before.asker == wish.asker; };
    // An earlier one goes on.
    if (wish.listeners.empty() && wish.list_id.empty() && std::ranges::any_of(wishes, is_theirs))
        return warn_of_nobody(directory);
    // It is the user's hand, so it takes the microphone along unless they have muted it.
    const TabRef sender = directory.find(directory.transmit), there = wish.tab.lock();
    std::vector<std::string>& microphone = directory.microphone;
    const bool takes = wish.is_users_own && !directory.preferred.input_muted && there && there->connected()
        && (microphone.empty() || microphone.back() != there->id);
    if (takes)
        microphone = {there->id};
    if (takes && sender)
        there->log(there->t("log.heardNoLonger", {{"server", directory.title_of(*sender)}}), Level::Warn);
    wish.took_microphone = takes || std::ranges::any_of(wishes, &Wish::took_microphone);
    std::erase_if(wishes, is_theirs);
    look_up(wish, directory.whispers);
    const bool reaches = reaches_somebody(wish), is_users_own = wish.is_users_own;
    // What isn't shown is for all speech that nothing else is wished for.
    wishes.insert(wish.is_shown() ? wishes.end() : wishes.begin(), std::move(wish));
    audio_changed(directory);
    if (!is_users_own)
        return;
    if (!reaches)
        return warn_of_nobody(directory);
    if (const TabRef active = directory.active_tab(); active && active->input_muted())
        warn(directory, {{"code", "mic_muted"}, {"message", directory.texts.t("event.whisperMicMuted")}});
    else if (!directory.hardware.microphone)
        warn_of_silence(directory);
}

void silence_before(Directory& directory, const std::string& asker)
{
    std::vector<Wish>& wishes = directory.whispers.wishes;
    if (std::ranges::count(wishes, asker, &Wish::asker) > 0)
        return;
    wishes.push_back({.asker = asker, .ends_with_pause = true});
    audio_changed(directory);
}

void end_whisper(Directory& directory, std::string_view asker)
{
    end_whispers(directory, [&](const Wish& wish) { return wish.asker == asker; });
}

void let_whispers_fade(Directory& directory, const std::function<bool(const Wish&)>& have_ended)
{
    for (Wish& wish : directory.whispers.wishes) {
        if (!have_ended(wish))
            continue;
        wish.window.clear();
        wish.record.erase("listId");
        wish.ends_with_pause = true;
    }
    audio_changed(directory);
}

void set_whisper_lists(Directory& directory, WhisperLists lists)
{
    directory.whispers.lists = std::move(lists);
    let_whispers_fade(directory, [&](const Wish& wish) {
        return !wish.list_id.empty() && !directory.whispers.lists.contains(wish.list_id);
    });
}

void end_with_pause(Directory& directory)
{
    if (!directory.transmit.empty()) // else nobody could be told that all hear them again
        end_whispers(directory, [](const Wish& wish) { return wish.ends_with_pause; });
}

void leave_whispers_elsewhere(Tab& tab)
{
    std::vector<Wish>& wishes = tab.directory.whispers.wishes;
    auto is_elsewhere = [&](const Wish& wish) { return wish.tab.lock().get() != &tab; };
    for (Wish& wish : wishes) {
        wish.rests = !wish.is_users_own && is_elsewhere(wish);
        wish.took_microphone = false;
    }
    auto is_over = [&](const Wish& wish) {
        return wish.is_users_own && wish.is_shown() && wish.window.empty() && is_elsewhere(wish);
    };
    if (std::erase_if(wishes, is_over) > 0)
        tab.log(tab.t("log.whisperEnded", {{"server", tab.directory.title_of(tab)}}));
}

bool is_whisper_key_down(const Directory& directory)
{
    return std::ranges::any_of(directory.whispers.wishes, [](const Wish& wish) { return !wish.window.empty(); });
}

void aim_voice(Directory& directory, const TabRef& sender, voice::AudioView& view)
{
    Whispers& whispers = directory.whispers;
    for (Wish& wish : whispers.wishes)
        look_up(wish, whispers);

    if (sender)
        view.audience = {sender->id};
    view.whisper.target = whispers.chosen.record;
    const Wish *newest = newest_wish(directory, false), *shown = newest_wish(directory, true);
    if (!newest)
        return;
    // The user looks at another tab. What they say openly goes on, so they would take it that this does, too.
    auto is_for_others = [&](const Wish& wish) { return wish.tab.lock() != sender || sender->id != directory.active; };
    const bool is_elsewhere = sender && is_for_others(*newest);
    if (is_elsewhere || !reaches_somebody(*newest))
        view.audience.reset();
    else if (view.audience)
        view.audience->whisper = newest->reached;
    view.whisper.awaits_pause = newest->ends_with_pause;
    if (!shown)
        return;
    const protocol::WhisperTargets listeners =
        sender && is_for_others(*shown) ? protocol::WhisperTargets() : shown->reached;
    view.whisper.is_held = true;
    view.whisper.opens_microphone = shown == newest && shown->is_users_own && !shown->ends_with_pause;
    view.whisper.target = shown->record;
    view.whisper.target["clientIds"] = listeners.clients;
    view.whisper.target["channelIds"] = listeners.channels;
}

void tell_of_whisper(Directory& directory)
{
    Whispers& whispers = directory.whispers;
    const TabRef sender = directory.find(directory.transmit);
    Wish* newest = newest_wish(directory, false);
    const bool is_shown = sender && newest && newest->is_shown();
    const bool is_paused = is_shown && newest->tab.lock() != directory.active_tab();
    if (!std::exchange(whispers.is_paused, is_paused) && is_paused)
        warn(directory, {{"code", "paused"}, {"message", directory.texts.t("event.whisperPaused")}});
    if (!is_shown || newest->tab.lock() != sender)
        return;
    Wish& wish = *newest;
    const bool is_heard = directory.hardware.microphone && reaches_somebody(wish);
    if (std::exchange(wish.was_heard, is_heard) == is_heard)
        return;
    if (!directory.hardware.microphone)
        warn_of_silence(directory);
    else if (!is_heard)
        warn(directory,
             {{"code", "nobody_left"}, {"message", directory.texts.t("whisper.unheard", {{"name", name_of(wish)}})}});
    else if (wish.is_users_own && wish.window.empty() && !wish.ends_with_pause)
        sender->log(sender->t("whisper.begun", {{"name", name_of(wish)}, {"entry", sender->t(menu_entry(wish))}}));
}

void forget_numbers(Tab& tab)
{
    for (Wish& wish : tab.directory.whispers.wishes)
        if (wish.tab.lock().get() == &tab)
            std::erase_if(wish.listeners, [](const Listener& it) { return !is_named(it.person); });
}

} // namespace orvane_yorn::session
