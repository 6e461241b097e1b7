/*
 * Decides whom the own voice reaches. audience() takes the hold first, then the standing list,
 * then plain speech on the transmitting connection. Departures take ids out of hold and list but
 * leave the audience in place, so a whisper that has lost everybody still differs from no whisper.
 * `listeners` keeps the unique ids of the people held, by which somebody who comes back is found
 * and added under a new number.
 */
#include "voice/whisper.hpp"

#include "base/number.hpp"
#include "base/payload.hpp"
#include "base/text.hpp"

namespace orvane_yorn::voice {

protocol::WhisperTargets whisper_targets(const json& payload, std::uint64_t least)
{
    // Limited to 16 bits here, so that the narrowing below loses nothing.
    const std::vector<std::uint64_t> clients = id_list(payload, "clientIds", least, UINT16_MAX);
    return {.channels = id_list(payload, "channelIds", least, UINT64_MAX), .clients = {clients.begin(), clients.end()}};
}

json Whisper::present_target() const
{
    json present = target;
    if (held && present.is_object()) {
        present["clientIds"] = held->whisper->clients;
        present["channelIds"] = held->whisper->channels;
    }
    return present;
}

bool Whisper::hold(const std::string& connection_id, bool meant_by_user)
{
    // A hold that only waits for a pause must not go on when this one finds nobody.
    if (until_pause)
        release();
    protocol::WhisperTargets targets = whisper_targets(target, 1);
    // A target without clients may name one as its user: "u-17" gives client 17.
    if (const std::string user = text(target, "userId"); targets.clients.empty() && user.starts_with("u-"))
        if (auto id = parse_integer<std::uint16_t>(user.substr(2)))
            targets.clients = {*id};
    held_for_nobody = meant_by_user && targets == protocol::WhisperTargets();
    if (targets == protocol::WhisperTargets())
        return false;
    listeners.clear();
    const json& people = member(target, "people");
    // People and client ids belong together by position, and either list may be the shorter one.
    for (std::size_t at = 0; at < std::min(people.size(), targets.clients.size()); ++at)
        if (std::string unique_id = text(people[at], "clientUniqueId"); !unique_id.empty())
            listeners.push_back({std::move(unique_id), targets.clients[at]});
    // `held` has a whisper from here on, even when its ids are gone later; the other methods rely
    // on that.
    held = {connection_id, std::move(targets)};
    held_list_id = opt_text(target, "listId");
    held_by_user = meant_by_user;
    return true;
}

bool Whisper::release()
{
    held_list_id = {};
    held_for_nobody = until_pause = false;
    return std::exchange(held, {}).has_value();
}

bool Whisper::lose_key()
{
    if (!has_key())
        return false;
    // A key held for nobody has no hold to keep. An empty whisper on no connection takes its
    // place, which audience() turns into nobody.
    if (!held)
        held = {"", protocol::WhisperTargets()};
    held_by_user = true;
    end_with_pause();
    return true;
}

void Whisper::end_with_pause()
{
    if (target.is_object())
        target.erase("listId");
    held_list_id = {};
    held_for_nobody = false;
    until_pause = true;
}

bool Whisper::is_held_list_missing_from(const json& holds) const
{
    auto is_held_list = [this](const json& entry) {
        return trim(text(entry, "id")) == held_list_id && !trim(text(entry, "binding")).empty();
    };
    // A list that is still there but has no binding counts as missing too.
    return held_list_id && !(holds.is_array() && std::ranges::any_of(holds, is_held_list));
}

void Whisper::set_list(const std::string& connection_id, protocol::WhisperTargets targets)
{
    list = {};
    // An empty list means plain speech; stored as an empty whisper it would silence the user.
    if (targets != protocol::WhisperTargets())
        list = {connection_id, std::move(targets)};
}

void Whisper::connection_lost(const std::string& connection_id)
{
    if (is_held_on(connection_id))
        for (Listener& listener : listeners)
            listener.client_id = 0;
    for (std::optional<Audience>* meant : {&held, &list})
        if (*meant && (*meant)->connection_id == connection_id)
            (*meant)->whisper = protocol::WhisperTargets();
}

template <class Id>
bool Whisper::forget(const std::string& connection_id, std::vector<Id> protocol::WhisperTargets::* ids, Id id)
{
    std::size_t erased = 0;
    for (std::optional<Audience>* meant : {&held, &list})
        if (*meant && (*meant)->connection_id == connection_id)
            erased += std::erase(*(*meant)->whisper.*ids, id);
    return erased > 0;
}

bool Whisper::client_left(const std::string& connection_id, std::uint16_t client_id)
{
    // Their number becomes 0, by which client_returned knows whose place is free.
    if (is_held_on(connection_id))
        for (Listener& listener : listeners)
            if (listener.client_id == client_id)
                listener.client_id = 0;
    return forget(connection_id, &protocol::WhisperTargets::clients, client_id);
}

bool Whisper::channel_removed(const std::string& connection_id, std::uint64_t channel_id)
{
    return forget(connection_id, &protocol::WhisperTargets::channels, channel_id);
}

bool Whisper::client_returned(const std::string& connection_id, std::uint16_t client_id, std::string_view unique_id)
{
    // Somebody still in view keeps their place, so another client with the same unique id isn't
    // added for it.
    auto is_them = [&](const Listener& it) { return it.client_id == 0 && it.unique_id == unique_id; };
    const auto listener = std::ranges::find_if(listeners, is_them);
    if (!is_held_on(connection_id) || listener == listeners.end())
        return false;
    listener->client_id = client_id;
    held->whisper->clients.push_back(client_id);
    return true;
}

std::optional<Audience> Whisper::audience(const std::string& transmitting, bool may_whisper) const
{
    if (held_for_nobody && !held)
        return {};
    const Audience meant = held.value_or(list.value_or(Audience{transmitting}));
    // With a hold on "a" while "b" transmits, the result is nobody, not speech on "b".
    if (transmitting.empty() || meant.connection_id != transmitting || (meant.whisper && !may_whisper)
        || meant.whisper == protocol::WhisperTargets())
        return {};
    return meant;
}

} // namespace orvane_yorn::voice
