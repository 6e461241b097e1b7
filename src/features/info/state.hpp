#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::info {

// What is kept beside a tab's mirror. It begins anew with each connection.
struct TabInfo {
    struct Answer {
        Loop::Time made;
        json record;
    };

    std::string selected; // the node that the information panel shows
    Row variables; // the server's "virtualserver_…"
    std::map<std::int64_t, json> needed_powers; // by channel
    std::optional<Answer> server_connection;
    std::map<std::int64_t, Answer> client_connections;
};

void patch_server_props(Tab& tab, const Row& row);

// These tell the page when the panel shows what has changed. A channel is also shown beside a client who is in it.
void broadcast_side_info(Tab& tab, std::int64_t channel_id);
void broadcast_user_if_selected(Tab& tab, std::int64_t client_id);
// Somebody has entered or left this channel. A shown channel is sent whichever it is, a shown user when in this one.
void broadcast_coming_and_going(Tab& tab, std::int64_t channel_id);

// Takes what a server has answered about a channel into the tab's row.
void merge_channel_row(Tab& tab, std::int64_t channel_id, const Row& fetched);

json shown_user(const Tab& tab, const std::string& node);

} // namespace orvane_yorn::features::info
