#pragma once
#include "session/directory.hpp"

namespace orvane_yorn::session {

// With what the tab's next attempt enters its server.
struct WayIn {
    link::ConnectParams params;
};

// To the server that the user has left for this tab's.
struct WayBack {
    link::ConnectParams params;
    std::string server; // its name; "" when there is no way
};

// After a time on the server the way leads to the same people.
void lead_to_own_channel(link::ConnectParams& params, const Tab& tab);

// To where the user is on the tab's server, or was before it when this one hasn't let them in.
WayBack way_back(Tab& tab);

// The server that can be gone back to, since the tab's own hasn't let the user in, or not yet; "" for none.
std::string server_before(Tab& tab);

// Leads the tab there.
void go_back(Tab& tab);

} // namespace orvane_yorn::session
