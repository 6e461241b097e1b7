#pragma once
#include "features/feature.hpp"
#include "session/people.hpp"

// What a tab's server says of its music bots: who they are, what they play, and what is on their playlists.
namespace orvane_yorn::features::bots {

// A song of a playlist.
struct Track {
    json to_json() const;

    std::int64_t id = 0;
    std::string title;
    std::string description;
    std::string url;
    std::string thumbnail; // "" when there is none
    std::int64_t duration = 0;
};

// A music bot is a client, and has a number of its own in the server's database. Its commands name it by that one.
struct Bot : session::Person {
    std::string reference; // as the page names it: "u-7" or the client's number
};

struct TabBots {
    std::size_t kept_bytes() const;

    std::map<std::int64_t, Row> details; // by client: what the server told of bots when it was asked
    std::map<std::int64_t, Row> players; // by the bot's database number
    std::map<std::int64_t, std::vector<Track>> tracks; // by playlist, in its order
    std::map<std::int64_t, Row> playlist_infos;
    std::set<std::pair<std::int64_t, std::int64_t>> title_lookups; // bot and song
    // Playlists that are being loaded, with the songs that came and went by notification. The server may send them
    // after its answer.
    struct Loading {
        std::vector<Track> added;
        std::set<std::int64_t> removed;
    };
    std::map<std::int64_t, Loading> loading;
    std::int64_t last_loaded = 0;
    std::set<std::pair<std::string, std::int64_t>> complained; // a failed command and its bot or playlist
};

Track track_from(const Row& row);

// The bot with that client's number, if it is one.
std::optional<Bot> find_bot(Tab& tab, std::int64_t client_id);
// What the client's row says of it, without the song if its player is at another one by now.
Row client_view(Tab& tab, const Bot& bot);
// The same with what its player says, which counts more.
Row player_view(Tab& tab, const Bot& bot);
// The title that such a row gives; "" when there is none.
const std::string& given_title(const Row& row [[clang::lifetimebound]]);
// Songs that came without a title have this one.
std::string stand_in_title(std::int64_t song);
// Whether the current song still lacks a real title.
bool is_title_missing(Tab& tab, const Row& view);
const Track* find_track(Tab& tab, const Row& view);

// What the server says of a bot's player, in a notification or an answer.
void take_player(Tab& tab, std::int64_t database_id, const Row& row);
// What a client's own row says of its player, for those that are music bots.
void take_client(Tab& tab, std::int64_t client_id, const Row& row);

// Every row from the server.
void on_row(Tab& tab, const codec::ParsedCommand& item);

} // namespace orvane_yorn::features::bots
