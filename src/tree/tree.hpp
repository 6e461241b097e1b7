#pragma once
#include "base/json.hpp"
#include "tree/table.hpp"

#include <functional>
#include <set>

// The channel tree as the page gets it. It is written straight as JSON text: a tree of values takes ten times as long.
namespace orvane_yorn::tree {

using ClientIds = std::set<std::int64_t>;
// A client's published game or music from its "client_meta_data"; null for none.
using ActivityDecoder = std::function<json(std::string_view)>;

// Who and what is on a server, as far as the user sees it.
struct Mirror {
    std::string server_uid;
    std::int64_t server_icon_id = 0;
    Table channels{"cid"};
    Table clients{"clid"};
    Table server_groups{"sgid"};
    Table channel_groups{"cgid"};
    std::int64_t own_client_id = 0;
    std::int64_t own_channel_id = 0;
    ClientIds talkers;
    ClientIds whisperers;
    ClientIds camera_live_clients;
    ClientIds screen_live_clients;
};

// Borrowed from a tab for one call.
struct TreeInput {
    const Mirror& server;
    std::string_view server_name;
    const ActivityDecoder& decode_activity; // may be empty
    bool own_input_muted;
    bool own_output_muted;
    bool deafened;
};

struct Lamp {
    bool talking = false;
    bool whispering = false;

    bool operator==(const Lamp&) const = default;
};

// What a tree looks like. Lamps stand apart, since the page also hears of them one by one.
struct Look {
    std::uint64_t without_lamps = 0; // a hash of the rest of the text
    std::map<std::int64_t, Lamp> lamps; // of every client in the tree

    bool operator==(const Look&) const = default;
};

struct Tree {
    std::string text; // a list of one node, the server's
    Look look;
};

Tree build(const TreeInput& input);

// The lamp that `build` would give this client.
Lamp lamp_of(const TreeInput& input, const Row& client);

} // namespace orvane_yorn::tree
