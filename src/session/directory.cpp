#include "session/directory.hpp"

#include <algorithm>

namespace orvane_yorn::session {

TabRef Directory::find(std::string_view id) const
{
    auto found = std::ranges::find(tabs, id, &Tab::id);
    return found == tabs.end() ? nullptr : *found;
}

void Directory::close_link(std::string_view id)
{
    TabRef tab = find(id);
    if (!tab)
        return;
    std::erase(tabs, tab);
    tab->closed = true;
    tab->lost("Verbindung geschlossen");
    tab->tasks.end();
    outbox.withdraw(tab->id);
    voice->drop_connection(tab->id);
    hooks.on_closed(*tab);
}

} // namespace orvane_yorn::session
