/*
 * Turns the server's notifications into a tab's media state and into events for the page. on_row
 * looks up a handler by the row's name; the handler updates the tab's TabMedia and has fresh lists
 * of broadcasts or viewers sent, or passes the row on to the page. A broadcast list has no closing
 * row here, so its end is inferred from the next row of another name or from a pause between rows.
 * on_connected fills in the channels of clients the tab already holds, and on_lost resets the
 * state and tells the page.
 */
#include "features/media/commands.hpp"

#include "base/system.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "features/media/ownership.hpp"
#include "features/media/state.hpp"
#include "session/event_log.hpp"
#include "session/kept.hpp"
#include "session/reasons.hpp"

namespace orvane_yorn::features::media {
namespace {

constexpr std::string_view list_name = "notifybroadcastvideo";
// These bound how far rows from the server can fill broadcasts, viewers, live_streams and
// film_people. most_viewers counts for one stream, not for all together.
constexpr std::size_t most_broadcasts = 5000, most_streams = 1000, most_viewers = 5000, most_film_people = 1000;
// A list comes at once. What comes later begins a new one, also when nothing was said in between.
constexpr Loop::Time longest_pause = 500ms;

// What the server no longer lists has no viewers either; that shows only when the list is over.
void end_list(Tab& tab)
{
    // The exchange closes the list, so a second call before the next list row prunes nothing and
    // sends nothing.
    if (std::exchange(tab.part<TabMedia>().list_row_came, {}) && prune_viewers(tab))
        show_viewers(tab);
}

void broadcast_listed(Tab& tab, const Row& row)
{
    TabMedia& media = tab.part<TabMedia>();
    const Loop::Time now = Loop::here().now();
    // With rows at 0, 400 and 1000 ms the third comes 600 ms after the second, so the old list is
    // ended here and the third row begins a new one. This has to precede the exchange below, which
    // overwrites the time.
    if (media.list_row_came && now - *media.list_row_came > longest_pause)
        end_list(tab);
    const bool begins = !std::exchange(media.list_row_came, now);
    // Happens even when the first row can't be parsed, so a list whose only row names no valid
    // broadcast leaves none behind.
    if (begins)
        media.broadcasts.clear();
    const auto broadcast = parse_broadcast_row(row);
    const bool is_kept = broadcast && media.broadcasts.size() < most_broadcasts;
    if (is_kept)
        media.broadcasts[{broadcast->client_id, broadcast->kind}] = *broadcast;
    show_viewers(tab);
    // Clearing may have removed clients, so the first row recomputes both live sets. Later rows of
    // the same list can only add, and one insert is enough for them.
    if (begins)
        apply_live_sets(tab);
    else if (is_kept)
        note_live(tab, *broadcast);
}

void client_arrived(Tab& tab, const Row& row)
{
    // Takes ctid where the row has it and cid otherwise, so that arrival rows and the client rows
    // from on_connected can share this function.
    if (const std::int64_t id = num(row, "clid"); id > 0)
        tab.part<TabMedia>().client_channels[id] = num(row, row.contains("ctid") ? "ctid" : "cid");
}

// Who leaves the server can't say goodbye to those who watch a film with them. Whose line is cut may be back soon.
void film_person_left(Tab& tab, const Row& row)
{
    // extract removes the person whatever the reason; the reason decides only whether a goodbye is
    // sent to the page.
    auto person = tab.part<TabMedia>().film_people.extract(num(row, "clid"));
    constexpr std::int64_t for_good[] = {session::reason::left, session::reason::server_kick, session::reason::ban};
    if (!person.empty() && std::ranges::count(for_good, num(row, "reasonid")) > 0)
        tab.emit_own("media:on-watch-together", watch_goodbye(std::move(person.mapped()), now_ms()));
}

void client_left(Tab& tab, const Row& row)
{
    const std::int64_t id = num(row, "clid");
    tab.part<TabMedia>().client_channels.erase(id);
    film_person_left(tab, row);
    drop_broadcasts(tab, [id](const Broadcast& broadcast) { return broadcast.client_id == id; });
}

// Keeps the client's channel current and drops the broadcasts that a move ends: for another client
// only its own, for the user the entire list, which is then asked for anew.
void client_moved(Tab& tab, const Row& row)
{
    const std::int64_t id = num(row, "clid"), to = num(row, "ctid");
    if (id <= 0 || to <= 0)
        return;
    TabMedia& media = tab.part<TabMedia>();
    // A client that isn't there would stay for ever.
    const std::int64_t known = tab.clients.find(id) ? std::exchange(media.client_channels[id], to) : 0;
    // The row's cfid wins; without it the channel noted before counts. A row without cfid that
    // puts a client into channel 5, where it was already known to be, ends here and drops nothing.
    const std::int64_t from = num(row, "cfid");
    if ((from > 0 ? from : known) == to)
        return;
    const bool is_own = id == tab.own_client_id;
    if (is_own) {
        // ensure_bitrate_limit compares this number after its wait and discards an answer that
        // belongs to the previous channel. The limit asked for there is forgotten too, so the next
        // look-up asks again.
        ++media.channel_epoch;
        media.asked_limit = {};
    }
    drop_broadcasts(tab, [&](const Broadcast& broadcast) { return is_own || broadcast.client_id == id; });
    if (!is_own)
        return;
    (void)tab.ask({.name = "requeststreaminfo", .is_by_itself = true});
    if (!media.is_sharing())
        return;
    // The task may run on after this handler, so it gets its own reference to the tab.
    tab.tasks.spawn(broadcast_again(tab.shared_from_this()));
    // Somebody else may have moved the user.
    tab.log(tab.t("log.sharesHere", {{"channel", session::channel_name(tab, to)}}), session::Level::Warn);
}

// Its stream and its client, when the row names both.
std::optional<std::pair<std::string, std::int64_t>> viewer_in(const Row& row)
{
    const std::string stream = trimmed(arg(row, "streamid"));
    const std::int64_t client = num(row, "clid");
    return stream.empty() || client <= 0 ? std::nullopt : std::optional(std::pair(stream, client));
}

void stream_joined(Tab& tab, const Row& row)
{
    const auto viewer = viewer_in(row);
    if (!viewer)
        return;
    auto& viewers = tab.part<TabMedia>().viewers;
    const auto& [stream, client] = *viewer;
    // A new stream needs room among the streams, a known one only among its own viewers. The left
    // side is tested first because viewers[stream] would create the entry, also beyond the cap.
    if ((viewers.contains(stream) || viewers.size() < most_streams) && viewers[stream].size() < most_viewers)
        viewers[stream][client] = row.contains("clname") ? arg(row, "clname") : fmt::format("Client {}", client);
    show_viewers(tab);
}

void stream_left(Tab& tab, const Row& row)
{
    const auto viewer = viewer_in(row);
    if (!viewer)
        return;
    auto& viewers = tab.part<TabMedia>().viewers;
    if (const auto stream = viewers.find(viewer->first); stream != viewers.end()) {
        stream->second.erase(viewer->second);
        // An empty entry would go on counting towards most_streams.
        if (stream->second.empty())
            viewers.erase(stream);
    }
    show_viewers(tab);
}

void pass_on(Tab& tab, const char* event, const Row& row)
{
    tab.emit_own(event, json(row));
}

void stream_assigned(Tab& tab, const Row& row)
{
    auto& live = tab.part<TabMedia>().live_streams;
    const std::string stream = trimmed(arg(row, "streamid"));
    // Only streams of the user's own client become live, and viewers_json shows the viewers of
    // just those. The test for a positive own id keeps 0 from matching 0 while the id isn't known.
    // The row goes to the page in either case.
    if (!stream.empty() && tab.own_client_id > 0 && num(row, "sclid") == tab.own_client_id
        && live.size() < most_streams) {
        live.insert(stream);
        show_viewers(tab);
    }
    pass_on(tab, "media:on-rtc-stream-assignment", row);
}

void described(Tab& tab, const Row& row)
{
    log::info("[rtc] ← {} SDP ({} bytes)", row.contains("mode") ? arg(row, "mode") : "?", arg(row, "sdp").size());
    pass_on(tab, "media:on-rtc-description", row);
}

void plugin_spoke(Tab& tab, const Row& row)
{
    std::optional<json> event = watch_event(row, now_ms());
    if (!event)
        return;
    auto& people = tab.part<TabMedia>().film_people;
    const std::int64_t client = num(row, "invokerid");
    // Somebody already known is updated even when the map is full. What stays is the latest event
    // without its message, from which film_person_left makes the goodbye.
    if (people.size() < most_film_people || people.contains(client)) {
        json& person = people[client] = *event;
        person.erase("message");
    }
    tab.emit_own("media:on-watch-together", std::move(*event));
}

// The keys are views of string literals, which last as long as the program. Lambdas without
// captures convert to the plain function pointers stored here.
const std::map<std::string_view, void (*)(Tab&, const Row&)> handlers = {
    {list_name, broadcast_listed},
    {"notifycliententerview", client_arrived},
    {"notifyclientleftview", client_left},
    {"notifyclientmoved", client_moved},
    {"notifystreamjoined", stream_joined},
    {"notifystreamleft", stream_left},
    {"notifyrtcstreamassignment", stream_assigned},
    {"notifyrtcsessiondescription", described},
    {"notifyrtcicecandidate", [](Tab& tab, const Row& row) { pass_on(tab, "media:on-rtc-ice-candidate", row); }},
    {"notifyrtcstreamstate", [](Tab& tab, const Row& row) { pass_on(tab, "media:on-rtc-stream-state", row); }},
    {"notifyplugincmd", plugin_spoke},
};

} // namespace

void on_row(Tab& tab, const codec::ParsedCommand& item)
{
    if (item.name == "initserver")
        tab.part<session::Kept>().by_feature["media"] = [](Tab& it) { return it.part<TabMedia>().kept_bytes(); };
    // Goes before the handler, so that viewers of streams no longer listed are gone before this
    // row adds new ones. A row without a handler ends the list as well.
    if (item.name != list_name)
        end_list(tab);
    if (const auto handler = handlers.find(item.name); handler != handlers.end())
        handler->second(tab, item.row);
}

void on_connected(App&, Tab& tab)
{
    // client_moved needs these channels to recognise a move when its row has no cfid.
    for (const Row& client : tab.clients)
        client_arrived(tab, client);
    (void)tab.ask({.name = "requeststreaminfo", .is_by_itself = true});
}

// Broadcasts, owner and joins end with the connection.
void on_lost(App& app, Tab& tab)
{
    // The state is reset first: apply_live_sets then finds no broadcasts and empties both live
    // sets, and the lists sent to the page are empty too.
    app.part<Ownership>().forget(tab.id);
    tab.part<TabMedia>().forget();
    apply_live_sets(tab);
    show_viewers(tab);
}

} // namespace orvane_yorn::features::media
