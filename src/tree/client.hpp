#pragma once
#include "tree/table.hpp"

namespace orvane_yorn::tree {

inline constexpr std::int64_t query_client = 1;
inline constexpr std::int64_t music_bot = 4;

// What the tree needs of a client's row. The texts point into that row.
struct Client {
    // One pass over the row: looking each property up took half the time of a whole tree.
    explicit Client(const Row& row [[clang::lifetimebound]]);

    // People and music bots stand in the tree and in the log; query clients and the like don't.
    bool is_shown() const { return type == 0 || type == music_bot || type == 5; }
    // Has the processor fetch the texts, all at once, for somebody who is about to read them.
    void prefetch() const;

    std::int64_t id, channel_id, type, talk_power;

    // As the server wrote them.
    std::string_view cid, clid, away, away_message, channel_group_id, country, flag_avatar, flag_talking, icon_id,
        input_muted, is_channel_commander, is_recording, is_talker, meta_data, nickname, output_muted, playlist_id,
        servergroups, talk_power_text, talk_request, talk_request_msg, base_type, exact_type, unique_identifier,
        version;
};

// In the table's order.
std::vector<Client> read_clients(const Table& rows);

// Higher talk power first, then by name.
void sort_clients(std::vector<const Client*>& clients);

} // namespace orvane_yorn::tree
