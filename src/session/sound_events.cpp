/*
 * Chooses the sound for a row from the server and queues it. `Event` joins the row with the tab's
 * picture, and `cues` leads from the row's name to a function that returns a sound's key or "" for
 * silence. This has to run before the row changes the tab's clients: who leaves the own channel is
 * recognised by the channel that their row still shows. The own move also starts a hold that
 * silences the wave of others after it.
 */
#include "session/sound_events.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "link/refusals.hpp"
#include "session/reasons.hpp"

namespace orvane_yorn::session {
namespace {

// Changing the channel brings a wave of clients into view and takes another out of it.
constexpr Loop::Time own_move_hold = 1500ms;

// A key of the sound packs; "" for silence.
using Cue = std::string_view;

struct Event {
    const Tab& tab;
    const Row& row;

    // -1 when it is missing: a missing reason is not "own will".
    std::int64_t operator[](std::string_view property) const
    {
        return parse_integer(trim(arg(row, property))).value_or(-1);
    }
    // The own number is 0 after `clear_remote`; without the first check an invoker of 0 would then
    // pass for the user.
    bool by_me() const { return tab.own_client_id > 0 && (*this)["invokerid"] == tab.own_client_id; }
    bool about_me() const { return (*this)["clid"] == tab.own_client_id; }
    bool about_another() const { return (*this)["clid"] > 0 && !about_me(); }
    bool is_mine(std::int64_t channel) const { return tab.own_channel_id > 0 && channel == tab.own_channel_id; }
    bool recent_own_move() const { return Loop::here().now() < tab.own_move_hold_until; }
    // The channel before this event, from the tab's clients. The -1 for an unknown one never
    // matches, as `is_mine` wants a positive own channel.
    std::int64_t known_channel() const { return num(tab.clients[(*this)["clid"]], "cid", -1); }

    Cue by_reason(std::initializer_list<std::pair<std::int64_t, Cue>> cues) const
    {
        for (const auto& [why, cue] : cues)
            if (why == (*this)["reasonid"])
                return cue;
        return "";
    }
};

Cue when(bool holds, Cue cue)
{
    return holds ? cue : "";
}

// The order decides: the user's own move first, then arrivals in their channel, then departures
// from it. With own channel 5, a move from 8 to 5 for reason 1 gives "user.joined.moved", one from
// 5 to 8 for reason 0 "user.left", and one from 8 to 9 silence.
Cue client_moved(const Event& event)
{
    using namespace reason;
    if (event.about_me())
        return event.by_reason(
            {{own_will, "channel.joined"}, {moved, "user.moved.self"}, {channel_kick, "channel.kicked"}});
    if (event.is_mine(event["ctid"]))
        return event.by_reason(
            {{own_will, "user.joined"}, {moved, "user.joined.moved"}, {channel_kick, "user.joined.kicked"}});
    if (event.is_mine(event.known_channel()))
        return event.by_reason(
            {{own_will, "user.left"}, {moved, "user.left.moved"}, {channel_kick, "user.left.kicked.channel"}});
    return "";
}

Cue client_entered(const Event& event)
{
    const std::int64_t channel = event[event.row.contains("ctid") ? "ctid" : "cid"];
    if (!event.about_another() || !event.is_mine(channel) || event.recent_own_move())
        return "";
    // Of one's own will counts as connecting only without a former channel: a "cfid" of 0 or a
    // missing one sounds, 4 doesn't. Someone who merely came into view has another reason and
    // stays silent.
    return event.by_reason({{reason::channel_kick, "user.joined.kicked"},
                            {reason::own_will, when(event["cfid"] <= 0, "user.joined.connect")}});
}

Cue client_left(const Event& event)
{
    if (!event.about_another())
        return "";
    // Comes before the checks of channel and hold, so the user's own ban is confirmed wherever the
    // banned client was.
    if (event["reasonid"] == reason::ban && event.by_me())
        return "user.banned";
    // The row's own "cfid" is preferred, and the tab's clients are consulted only when it has
    // none.
    if (!event.is_mine(event.row.contains("cfid") ? event["cfid"] : event.known_channel()) || event.recent_own_move())
        return "";
    return event.by_reason({{reason::timed_out, "user.left.timeout"},
                            {reason::channel_kick, "user.left.kicked.channel"},
                            {reason::server_kick, "user.left.kicked.server"},
                            {reason::ban, "user.left.banned"},
                            {reason::left, "user.left.disconnect"}});
}

Cue channel_edited(const Event& event)
{
    // A missing invoker reads as -1, so an edit that names nobody isn't taken for another user's.
    const bool by_another = event["invokerid"] > 0 && !event.by_me();
    return when(event["reasonid"] == reason::channel_edited && by_another && event.is_mine(event["cid"])
                    && !event.recent_own_move(),
                "channel.edited");
}

// Each name stands here once, so a row queues one sound at most, and a name that isn't listed is
// silent.
constexpr std::pair<std::string_view, Cue (*)(const Event&)> cues[] = {
    {"error",
     [](const Event& e) { return when(e["id"] == link::missing_permission, "error.insufficient_permissions"); }},
    {"notifyserveredited", [](const Event& e) -> Cue { return e.by_me() ? "server.edited.self" : "server.edited"; }},
    {"notifychannelcreated", [](const Event& e) { return when(e.by_me(), "channel.created"); }},
    {"notifychanneldeleted", [](const Event& e) { return when(e.by_me(), "channel.deleted"); }},
    {"notifychannelmoved", [](const Event& e) { return when(e.by_me(), "channel.moved"); }},
    {"notifychanneledited", channel_edited},
    {"notifyservergroupclientadded", [](const Event& e) { return when(e.about_me(), "group.server.assigned.self"); }},
    {"notifyservergroupclientdeleted", [](const Event& e) { return when(e.about_me(), "group.server.revoked.self"); }},
    {"notifyclientchannelgroupchanged",
     [](const Event& e) { return when(e.about_me(), "group.channel.changed.self"); }},
    {"notifyclientmoved", client_moved},
    {"notifycliententerview", client_entered},
    {"notifyclientleftview", client_left},
};

} // namespace

void queue_notify_sound(Tab& tab, const codec::ParsedCommand& item)
{
    const Loop::Time now = Loop::here().now();
    if (!tab.connected() || now < tab.cues_quiet_until)
        return;
    const Event event{tab, item.row};
    for (const auto& [name, decide] : cues)
        if (const Cue cue = name == item.name ? decide(event) : ""; !cue.empty())
            tab.queue_sound(cue);
    // Set after the cue is chosen. With an own move at 10.0 s, others' entering and leaving and
    // edits of the channel stay silent until 11.5 s; `client_moved` doesn't ask for the hold.
    if (item.name == "notifyclientmoved" && event.about_me())
        tab.own_move_hold_until = now + own_move_hold;
}

} // namespace orvane_yorn::session
