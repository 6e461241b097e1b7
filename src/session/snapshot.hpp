#pragma once
#include "session/tab.hpp"

// What the page is shown of a tab. `Tab::snapshot` sends it.
namespace orvane_yorn::session {

tree::TreeInput tree_input(const Tab& tab);
// For a window that asks: the tree as it is now, already written.
json current_tree(Tab& tab);
// One client's lamp as a small event; the whole tree when the page doesn't know that client.
void show_lamp(Tab& tab, std::int64_t client_id);

json server_info(const Tab& tab);
// Sends it when it has changed, as its uptime text does every second.
void show_server_info(Tab& tab);

} // namespace orvane_yorn::session
