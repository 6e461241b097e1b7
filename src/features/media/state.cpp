/*
 * Works out what is shown of a tab's media state: the JSON lists of broadcasts and of the user's
 * viewers, and the sets of clients with a live camera or screen. After broadcasts have changed,
 * apply_live_sets recomputes both sets, while note_live suffices for a single addition; both then
 * have the list sent. parse_broadcast_row checks a row before it enters the state, and
 * prune_viewers removes viewers of streams that the user no longer broadcasts.
 */
#include "features/media/state.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

namespace orvane_yorn::features::media {
namespace {

// A server tells of broadcasts and viewers one after the other, perhaps of thousands. Only the newest list leaves.
void tell_newest(Tab& tab, const char* channel, const char* name, json (*list)(Tab&))
{
    // The lambda builds the list from the tab it is handed when it runs. It captures only two
    // pointers, so name has to outlive this call, as a literal does.
    tab.emit_latest(channel, name, [name, list](Tab& shown) -> json { return {{name, list(shown)}}; });
}

json viewers_json(Tab& tab)
{
    const TabMedia& media = tab.part<TabMedia>();
    // By client id, so somebody who watches both the camera and the screen is listed once.
    std::map<std::int64_t, std::string> all;
    for (const std::string& stream : media.live_streams)
        if (const auto found = media.viewers.find(stream); found != media.viewers.end())
            for (const auto& [client_id, nickname] : found->second)
                all[client_id] = nickname;
    json list = json::array();
    for (const auto& [client_id, nickname] : all)
        list.push_back({{"clientId", client_id}, {"nickname", nickname}});
    return list;
}

void tell_broadcasts(Tab& tab)
{
    tell_newest(tab, "media:on-broadcasts", "broadcasts", broadcasts_json);
}

} // namespace

std::size_t TabMedia::kept_bytes() const
{
    // A rough allowance for each entry, to which the longer texts are added. A stream "7" with the
    // viewers "Ann" and "Bo" comes to 129 + 131 + 130 = 390 bytes.
    constexpr std::size_t of_an_entry = 128;
    std::size_t bytes = of_an_entry * (broadcasts.size() + client_channels.size() + live_streams.size());
    for (const auto& [client, person] : film_people)
        bytes += of_an_entry + text(person, "clientName").size() + text(person, "clientUniqueId").size();
    for (const auto& [stream, clients] : viewers) {
        bytes += of_an_entry + stream.size();
        for (const auto& [client, nickname] : clients)
            bytes += of_an_entry + nickname.size();
    }
    return bytes;
}

void TabMedia::forget()
{
    // Goes first because videos is carried over below, while the members not named there return to
    // their defaults. The raised epoch makes a limit look-up that is still waiting discard its
    // answer.
    end_videos();
    *this = {.videos = videos, .channel_epoch = channel_epoch + 1};
}

std::optional<Broadcast> parse_broadcast_row(const Row& row)
{
    const auto kind = parse_integer(trim(arg(row, "bt")));
    const auto id = parse_integer(trim(arg(row, "bid")));
    // streamid steps in only when bid can't be read; a bid of 0 can be, and the row is then
    // refused. With sclid 5, bt 1 and bid 7 this is screen broadcast 7 of client 5; a bt of 2
    // gives nothing.
    const Broadcast broadcast{
        .client_id = num(row, "sclid"), .broadcast_id = id ? *id : num(row, "streamid"), .kind = kind.value_or(-1)};
    const bool is_valid =
        broadcast.client_id > 0 && broadcast.broadcast_id > 0 && (broadcast.kind == Camera || broadcast.kind == Screen);
    return is_valid ? std::optional(broadcast) : std::nullopt;
}

json broadcasts_json(Tab& tab)
{
    json list = json::array();
    for (const auto& [key, broadcast] : tab.part<TabMedia>().broadcasts) {
        json& entry = list.emplace_back(
            json{{"broadcastId", broadcast.broadcast_id}, {"clientId", broadcast.client_id}, {"type", broadcast.kind}});
        if (const std::string& nickname = arg(tab.clients[broadcast.client_id], "client_nickname"); !nickname.empty())
            entry["nickname"] = nickname;
    }
    return list;
}

void drop_broadcasts(Tab& tab, const std::function<bool(const Broadcast&)>& is_gone)
{
    // The sets are recomputed and the list is sent only if something was erased.
    if (std::erase_if(tab.part<TabMedia>().broadcasts, [&](const auto& entry) { return is_gone(entry.second); }) > 0)
        apply_live_sets(tab);
}

void apply_live_sets(Tab& tab)
{
    tree::ClientIds cameras, screens;
    for (const auto& [key, broadcast] : tab.part<TabMedia>().broadcasts)
        (broadcast.kind == Screen ? screens : cameras).insert(broadcast.client_id);
    // A snapshot is taken only when the sets differ. The list goes out regardless, since a
    // broadcast may get another id while the same clients stay live.
    if (cameras != tab.camera_live_clients || screens != tab.screen_live_clients) {
        tab.camera_live_clients = std::move(cameras);
        tab.screen_live_clients = std::move(screens);
        tab.snapshot();
    }
    tell_broadcasts(tab);
}

void note_live(Tab& tab, const Broadcast& broadcast)
{
    tree::ClientIds& live = broadcast.kind == Screen ? tab.screen_live_clients : tab.camera_live_clients;
    // insert reports false for a client that was live already, and no snapshot is needed then.
    if (live.insert(broadcast.client_id).second)
        tab.snapshot();
    tell_broadcasts(tab);
}

void show_viewers(Tab& tab)
{
    tell_newest(tab, "connection:on-own-stream-viewers-changed", "viewers", viewers_json);
}

bool prune_viewers(Tab& tab)
{
    TabMedia& media = tab.part<TabMedia>();
    std::set<std::string> own;
    for (const auto& [key, broadcast] : media.broadcasts)
        if (tab.own_client_id > 0 && broadcast.client_id == tab.own_client_id)
            own.insert(std::to_string(broadcast.broadcast_id));
    // Read before the clear, so that the caller hears of the change even if no viewer is erased.
    const bool had_streams = own.empty() && !media.live_streams.empty();
    if (own.empty())
        media.live_streams.clear();
    // The erasing stands left of the ||, so it is carried out whatever had_streams says.
    return std::erase_if(media.viewers, [&](const auto& entry) { return !own.contains(entry.first); }) > 0
        || had_streams;
}

} // namespace orvane_yorn::features::media
