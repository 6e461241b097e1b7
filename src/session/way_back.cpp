/*
 * Works out where a tab can go back to and opens that server under the tab's id. go_back stores
 * the way in the new tab, where way_back finds it again as long as that tab has had no connection.
 */
#include "session/way_back.hpp"

#include "session/attempt.hpp"

namespace orvane_yorn::session {

void lead_to_own_channel(link::ConnectParams& params, const Tab& tab)
{
    if (!tab.reached_connected || tab.own_channel_id <= 0)
        return;
    // Channel 12 is written as "/12".
    params.default_channel = fmt::format("/{}", tab.own_channel_id);
    params.channel_password = tab.channel_password;
}

WayBack way_back(Tab& tab)
{
    if (tab.connection_count == 0)
        return tab.part<WayBack>();
    if (!tab.busy()) // thrown out
        return {};
    WayBack way{tab.part<WayIn>().params, tab.server_title()};
    way.params.nickname = chosen_nickname(tab);
    way.params.privilege_key.clear();
    lead_to_own_channel(way.params, tab);
    return way;
}

std::string server_before(Tab& tab)
{
    const WayBack& way = tab.part<WayBack>();
    // Hides the way while the tab is already trying the address that it leads to.
    const bool is_under_way = tab.busy() && way.params.address == tab.address;
    return tab.connection_count > 0 || is_under_way ? "" : way.server;
}

void go_back(Tab& tab)
{
    WayBack way = way_back(tab);
    const TabRef next = tab.directory.open_tab(way.params, tab.id, way.server);
    next->part<WayBack>() = std::move(way);
}

} // namespace orvane_yorn::session
