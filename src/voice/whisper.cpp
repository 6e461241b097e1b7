#include "voice/whisper.hpp"

#include "base/number.hpp"
#include "base/payload.hpp"
#include "base/text.hpp"

namespace orvane_yorn::voice {

protocol::WhisperTargets whisper_targets(const json& payload, std::uint64_t least)
{
    const std::vector<std::uint64_t> clients = id_list(payload, "clientIds", least, UINT16_MAX);
    return {.channels = id_list(payload, "channelIds", least, UINT64_MAX), .clients = {clients.begin(), clients.end()}};
}

bool Whisper::hold(const std::string& connection_id, bool opens_microphone)
{
    protocol::WhisperTargets targets = whisper_targets(target, 1);
    if (const std::string user = text(target, "userId"); targets.clients.empty() && user.starts_with("u-"))
        if (auto id = parse_integer<std::uint16_t>(user.substr(2)))
            targets.clients = {*id};
    held_for_nobody = opens_microphone && targets == protocol::WhisperTargets();
    if (targets == protocol::WhisperTargets())
        return false;
    held = {connection_id, std::move(targets)};
    held_list_id = opt_text(target, "listId");
    held_opens_microphone = opens_microphone;
    return true;
}

bool Whisper::release()
{
    held_list_id = {};
    held_for_nobody = false;
    return std::exchange(held, {}).has_value();
}

bool Whisper::is_held_list_missing_from(const json& holds) const
{
    auto is_held_list = [this](const json& entry) {
        return trim(text(entry, "id")) == held_list_id && !trim(text(entry, "binding")).empty();
    };
    return held_list_id && !(holds.is_array() && std::ranges::any_of(holds, is_held_list));
}

void Whisper::set_list(const std::string& connection_id, protocol::WhisperTargets targets)
{
    list = {};
    if (targets != protocol::WhisperTargets())
        list = {connection_id, std::move(targets)};
}

void Whisper::connection_lost(const std::string& connection_id)
{
    // It stays, reaching nobody: without it, what the user takes for a whisper would go to the whole channel.
    if (list && list->connection_id == connection_id)
        list->connection_id.clear();
}

bool Whisper::client_left(const std::string& connection_id, std::uint16_t client_id)
{
    std::size_t erased = 0;
    for (std::optional<Audience>* meant : {&held, &list})
        if (*meant && (*meant)->connection_id == connection_id)
            erased += std::erase((*meant)->whisper->clients, client_id);
    return erased > 0;
}

std::optional<Audience> Whisper::audience(const std::string& transmitting, bool may_whisper) const
{
    if (held_for_nobody && !held)
        return {};
    const Audience meant = held.value_or(list.value_or(Audience{transmitting}));
    if (transmitting.empty() || meant.connection_id != transmitting || (meant.whisper && !may_whisper)
        || meant.whisper == protocol::WhisperTargets())
        return {};
    return meant;
}

} // namespace orvane_yorn::voice
