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
    const bool whisper_changed = set_member(tab.whisperers, client_id, talking && whispering);
    if (talk_changed || whisper_changed)
        show_lamp(tab, client_id);
}

} // namespace

void route_talk_event(Directory& directory, const voice::TalkEvent& event)
{
    const TabRef tab = event.own ? directory.active_tab() : directory.find(event.connection_id);
    if (!tab)
        return;
    if (const std::int64_t client_id = event.own ? tab->own_client_id : event.client_id; client_id > 0)
        set_talking(*tab, client_id, event.talking, event.whispering);
}

void reconcile_talk_lamps(Tab& tab)
{
    if (tab.talkers.empty())
        return;
    const voice::Voice& voice = *tab.directory.voice;
    const std::set<std::uint16_t> remote = voice.remote_talkers(tab.id);
    const bool own = voice.own_talking() && tab.id == tab.directory.active;
    for (std::int64_t id : tree::ClientIds(tab.talkers))
        if (id == tab.own_client_id ? !own : !remote.contains(std::uint16_t(id)))
            set_talking(tab, id, false, false);
}

} // namespace orvane_yorn::session
