/*
 * Keeps each tab's sets of talkers and whisperers in step with the voice engine, and calls
 * show_lamp only when one of them changed. Events and reconciliation both end in set_talking.
 */
#include "session/lamps.hpp"

#include "session/snapshot.hpp"

namespace orvane_yorn::session {
namespace {

// True when that changed the set.
bool set_member(tree::ClientIds& set, std::int64_t id, bool is_member)
{
    return is_member ? set.insert(id).second : set.erase(id) > 0;
}

void set_talking(Tab& tab, std::int64_t client_id, bool talking, bool whispering)
{
    const bool talk_changed = set_member(tab.talkers, client_id, talking);
    // Whispering counts only together with talking, so a client who falls silent leaves both sets.
    const bool whisper_changed = set_member(tab.whisperers, client_id, talking && whispering);
    if (talk_changed || whisper_changed)
        show_lamp(tab, client_id);
}

} // namespace

void show_own_voice(Directory& directory)
{
    const voice::TalkEvent own = directory.voice->own_talk();
    // Inactive tabs are visited too, so that the user's lamp goes out there after a switch.
    for (const TabRef& tab : directory.tabs)
        if (tab->own_client_id > 0)
            set_talking(*tab, tab->own_client_id, own.talking && tab->id == directory.active, own.whispering);
}

void route_talk_event(Directory& directory, const voice::TalkEvent& event)
{
    if (event.own)
        return show_own_voice(directory);
    if (const TabRef tab = directory.find(event.connection_id); tab && event.client_id > 0)
        set_talking(*tab, event.client_id, event.talking, event.whispering);
}

void reconcile_talk_lamps(Tab& tab)
{
    show_own_voice(tab.directory);
    const std::set<std::uint16_t> remote = tab.directory.voice->remote_talkers(tab.id);
    // Walks a copy, because set_talking erases from tab.talkers.
    for (std::int64_t id : tree::ClientIds(tab.talkers))
        if (id != tab.own_client_id && !remote.contains(std::uint16_t(id)))
            set_talking(tab, id, false, false);
}

} // namespace orvane_yorn::session
