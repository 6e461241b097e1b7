#pragma once
#include "base/row.hpp"

#include <string>
#include <vector>

namespace orvane_yorn::standin {

class World;

// The server's music bots and their playlists.
struct Music {
    struct Song {
        int id = 0;
        std::string title, url;
        std::int64_t length_ms = 0; // 0 for a stream, which never ends
    };
    struct Playlist {
        Row properties; // "playlist_…"
        std::vector<Song> songs;
        Row permissions;
        std::map<std::string, Row> of_clients; // by database id
    };
    enum State { Sleeping, Loading, Playing, Paused, Stopped };
    struct Bot {
        int client = 0;
        int playlist = 0;
        State state = Sleeping;
        int song = 0;
        std::int64_t position_ms = 0; // at `since_ms`
        std::int64_t since_ms = 0;
    };

    Bot& add_bot(World& world, std::string nickname, int channel);
    int add_playlist(std::string title);
    void add_song(int playlist, std::string title, std::string url, std::int64_t length_ms);
    const Song* song_of(const Bot& bot) const;
    std::int64_t position_of(const World& world, const Bot& bot) const;
    // So many songs on; beyond the last one comes the first.
    void skip(World& world, Bot& bot, int songs);
    void play(World& world, Bot& bot, State state);

    std::map<int, Bot> bots; // by database id
    std::map<int, Playlist> playlists;
    int last_song = 0;
};

} // namespace orvane_yorn::standin
