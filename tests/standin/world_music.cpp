// The commands about music bots and their playlists.
#include "base/text.hpp"
#include "standin/world_commands.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace orvane_yorn::standin {
namespace {

using std::to_string;
using Bot = Music::Bot;
using Playlist = Music::Playlist;
using Song = Music::Song;

// In milliseconds, so three minutes; add_song gives it to each song that isn't a stream.
constexpr std::int64_t usual_length = 180'000;

Row song_row(const Song& song)
{
    return {{"song_id", to_string(song.id)},
            {"song_url", song.url},
            {"song_metadata_title", song.title},
            {"song_metadata_length", to_string(song.length_ms)}};
}

// `bot_id` is the database id.
Row player_row(const World& world, int bot_id, const Bot& bot)
{
    // These values fit a bot without a current song: song_id "0" and not seekable. A real song's
    // fields are then laid over them.
    Row row = {{"bot_id", to_string(bot_id)},
               {"client_playlist_id", to_string(bot.playlist)},
               {"player_state", to_string(bot.state)},
               {"player_replay_index", to_string(world.music.position_of(world, bot))},
               {"player_seekable", "0"},
               {"song_id", "0"}};
    if (const Song* song = world.music.song_of(bot)) {
        row = with(row, song_row(*song));
        // Both indexes get the full length, so the song counts as buffered to its end. A stream
        // has length 0 and stays unseekable; 180000 gives "1".
        row["player_max_index"] = row["player_buffered_index"] = to_string(song->length_ms);
        row["player_seekable"] = song->length_ms > 0 ? "1" : "0";
    }
    return row;
}

// The message needs the bot's database id, which is only the key in the map, so the loop finds it
// through the bot's client. That client must still be connected, as its channel is looked up with
// at.
void tell_player(const World& world, const Bot& bot)
{
    for (const auto& [id, known] : world.music.bots)
        if (known.client == bot.client)
            world.tell_all("notifymusicplayerstatusupdate", player_row(world, id, bot),
                           world.clients.at(bot.client).channel);
}

// As act is a template argument, with_bot<player_info> is a plain function with the same signature
// as create_bot, and both fit into music_commands. Handlers behind it can rely on a bot that
// exists.
template <Result<> (*act)(const Request&, Bot&)> Result<> with_bot(const Request& request)
{
    auto& bots = request.world.music.bots;
    const auto found = bots.find(request.number("bot_id"));
    return found == bots.end() ? fail(verbatim("invalid music bot id", 512)) : act(request, found->second);
}

// Does for playlist_id what with_bot does for bot_id. The parameter type of act also picks the
// overload of subscribe.
template <Result<> (*act)(const Request&, Playlist&)> Result<> with_playlist(const Request& request)
{
    auto& playlists = request.world.music.playlists;
    const auto found = playlists.find(request.number("playlist_id"));
    return found == playlists.end() ? fail(verbatim("playlist not found", 8961)) : act(request, found->second);
}

Result<> list(const Request& request, const char* name, const Rows& rows)
{
    if (rows.empty())
        return fail(verbatim("database empty result set", 1281));
    request.answer(name, rows);
    return {};
}

Result<> subscribe(const Request&, Bot&)
{
    return {};
}

Result<> subscribe(const Request&, Playlist&)
{
    return {};
}

Result<> create_bot(const Request& request)
{
    World& world = request.world;
    world.music.add_bot(world, fmt::format("Music Bot {}", world.music.bots.size() + 1), request.number("cid"));
    return {};
}

Result<> delete_bot(const Request& request, Bot& bot)
{
    // Copied first, because erasing the map entry destroys the Bot that the reference names.
    const int client = bot.client;
    request.world.music.bots.erase(request.number("bot_id"));
    request.world.remove(client, Reason::Left);
    return {};
}

Result<> player_info(const Request& request, Bot& bot)
{
    request.answer("notifymusicplayerinfo", {player_row(request.world, request.number("bot_id"), bot)});
    return {};
}

Result<> player_action(const Request& request, Bot& bot)
{
    World& world = request.world;
    const int action = request.number("action"), units = request.number("units");
    // The index is the action number, so the order matters: 0 stops, 1 plays, 2 pauses.
    constexpr std::array states = {Music::Stopped, Music::Playing, Music::Paused};
    if (action >= 0 && action < std::ssize(states)) {
        world.music.play(world, bot, states[action]);
    } else if (action == 3 || action == 4) {
        world.music.skip(world, bot, action == 3 ? 1 : -1);
    } else {
        // Action 5 moves forward by units, the remaining values move back. Going back 15000 from
        // 10000 gives -5000, which max turns into 0.
        bot.position_ms =
            std::max<std::int64_t>(world.music.position_of(world, bot) + (action == 5 ? units : -units), 0);
        // The new position already holds the time played until now. With the old since_ms,
        // position_of would add that time a second time.
        bot.since_ms = world.clock_ms();
        tell_player(world, bot);
    }
    return {};
}

Result<> list_playlists(const Request& request)
{
    Rows rows;
    for (const auto& [id, playlist] : request.world.music.playlists)
        rows.push_back(playlist.properties);
    return list(request, "notifyplaylistlist", rows);
}

Result<> create_playlist(const Request& request)
{
    const int id = request.world.music.add_playlist("");
    request.answer("notifyplaylistcreated", {{{"playlist_id", to_string(id)}}});
    return {};
}

// The Playlist stays unnamed because erase destroys it. Bots that used it keep its number, and
// song_of returns nullptr for them.
Result<> delete_playlist(const Request& request, Playlist&)
{
    request.world.music.playlists.erase(request.number("playlist_id"));
    return {};
}

Result<> playlist_info(const Request& request, Playlist& playlist)
{
    return list(request, "notifyplaylistinfo", {playlist.properties});
}

Result<> edit_playlist(const Request& request, Playlist& playlist)
{
    playlist.properties = with(playlist.properties, request.properties("playlist_"));
    return {};
}

Result<> list_songs(const Request& request, Playlist& playlist)
{
    Rows rows;
    for (const Song& song : playlist.songs)
        rows.push_back(song_row(song));
    // front() needs a row, so an empty playlist skips this and fails in list.
    if (!rows.empty())
        rows.front()["playlist_id"] = arg(request.row, "playlist_id");
    return list(request, "notifyplaylistsonglist", rows);
}

// A channel's file is "cid=5 path=\/songs name=Evening\sbell.wav".
std::string title_in(const std::string& url, const std::string& type)
{
    if (type == "channel")
        return arg(with({}, rows_of("song " + url)[0]), "name");
    // Without a slash, rfind returns npos, and npos + 1 wraps to 0, so the whole url is the title.
    // "music/a.mp3" gives "a.mp3".
    return url.substr(url.rfind('/') + 1);
}

Result<> add_song(const Request& request, Playlist& playlist)
{
    const std::string& url = arg(request.row, "url");
    const int id = request.number("playlist_id");
    const bool is_stream = url.contains("stream");
    request.world.music.add_song(id, title_in(url, arg(request.row, "type")), url, is_stream ? 0 : usual_length);
    // Music::add_song appended to this same playlist, so back() is the new song with its fresh id.
    request.world.tell_all("notifyplaylistsongadd",
                           with(song_row(playlist.songs.back()), {{"playlist_id", to_string(id)}}));
    return {};
}

Result<> remove_song(const Request& request, Playlist& playlist)
{
    const int id = request.number("song_id");
    // A bot on this song keeps the id; song_of then finds nothing, and the next play falls back to
    // the first song.
    if (std::erase_if(playlist.songs, [&](const Song& song) { return song.id == id; }) == 0)
        return fail(verbatim("song not found", 8962));
    request.world.tell_all("notifyplaylistsongremove",
                           {{"playlist_id", arg(request.row, "playlist_id")}, {"song_id", to_string(id)}});
    return {};
}

Result<> choose_song(const Request& request, Playlist&)
{
    for (auto& [id, bot] : request.world.music.bots)
        if (bot.playlist == request.number("playlist_id")) {
            bot.song = request.number("song_id");
            bot.position_ms = 0;
            bot.since_ms = request.world.clock_ms();
        }
    return {};
}

// Without cldbid this is the playlist's own set, otherwise that client's. Callers edit it in place
// through the reference. For a client not seen before, of_clients[client] adds an empty row, even
// if the caller only lists.
Row& permissions_of(const Request& request, Playlist& playlist)
{
    const std::string& client = arg(request.row, "cldbid");
    return client.empty() ? playlist.permissions : playlist.of_clients[client];
}

// of_client picks only the answer's name; which permissions are listed depends on cldbid in the
// request.
template <bool of_client> Result<> list_permissions(const Request& request, Playlist& playlist)
{
    Rows rows;
    for (const auto& [name, value] : permissions_of(request, playlist))
        rows.push_back({{"permsid", name}, {"permvalue", value}});
    return list(request, of_client ? "notifyplaylistclientpermlist" : "notifyplaylistpermlist", rows);
}

Result<> set_permission(const Request& request, Playlist& playlist)
{
    permissions_of(request, playlist)[arg(request.row, "permsid")] = arg(request.row, "permvalue");
    return {};
}

Result<> drop_permission(const Request& request, Playlist& playlist)
{
    permissions_of(request, playlist).erase(arg(request.row, "permsid"));
    return {};
}

Result<> list_permitted(const Request& request, Playlist& playlist)
{
    Rows rows;
    // A client's row can be empty, since permissions_of creates it on lookup and drop_permission
    // may take its last entry.
    for (const auto& [client, permissions] : playlist.of_clients)
        if (!permissions.empty())
            rows.push_back({{"cldbid", client}});
    return list(request, "notifyplaylistclientlist", rows);
}

} // namespace

// Each step needs the one before: the client's row names the playlist, the client's database id
// becomes the bot's key, and only then can the playlist learn its bot. The nickname is moved away
// with the client, so the title is built first.
Bot& Music::add_bot(World& world, std::string nickname, int channel)
{
    const int playlist = add_playlist("Playlist of " + nickname);
    const int client = world.add_person(std::move(nickname), channel,
                                        {{"client_type", "4"},
                                         {"client_playlist_id", to_string(playlist)},
                                         {"client_version", "1.0.0 MusicBot"},
                                         {"player_volume", "1.0"}});
    const int id = int(num(world.clients.at(client).row, "client_database_id"));
    playlists.at(playlist).properties["playlist_bot_id"] = to_string(id);
    return bots[id] = {.client = client, .playlist = playlist};
}

int Music::add_playlist(std::string title)
{
    // The map is ordered, so this is one above the highest id: 1, 2 and 5 give 6, and the gap
    // stays.
    const int id = playlists.empty() ? 1 : playlists.rbegin()->first + 1;
    playlists[id].properties = {{"playlist_id", to_string(id)}, {"playlist_title", std::move(title)},
                                {"playlist_description", ""},   {"playlist_replay_mode", "1"},
                                {"playlist_max_songs", "100"},  {"playlist_flag_delete_played", "0"}};
    playlists[id].permissions = {{"i_playlist_needed_modify_power", "50"}, {"i_playlist_song_needed_add_power", "25"}};
    return id;
}

void Music::add_song(int playlist, std::string title, std::string url, std::int64_t length_ms)
{
    // last_song counts across all playlists, so two playlists never share a song id. A missing
    // playlist makes at throw.
    playlists.at(playlist).songs.push_back({++last_song, std::move(title), std::move(url), length_ms});
}

// Null means that the playlist is gone or doesn't hold the song. The pointer leads into the
// playlist's vector, so it lasts only until the songs change.
const Song* Music::song_of(const Bot& bot) const
{
    const auto list = playlists.find(bot.playlist);
    if (list == playlists.end())
        return nullptr;
    const auto song = std::ranges::find(list->second.songs, bot.song, &Song::id);
    return song == list->second.songs.end() ? nullptr : &*song;
}

// While playing, the time since since_ms is added: 5000 stored at clock 10000 is 7000 at 12000.
// Otherwise the stored value stands.
std::int64_t Music::position_of(const World& world, const Bot& bot) const
{
    return bot.position_ms + (bot.state == Playing ? world.clock_ms() - bot.since_ms : 0);
}

void Music::skip(World& world, Bot& bot, int songs)
{
    const std::vector<Song>& list = playlists.at(bot.playlist).songs;
    if (list.empty())
        return play(world, bot, Stopped);
    const auto now = std::ranges::find(list, bot.song, &Song::id) - list.begin();
    // Wraps at both ends. Adding the size keeps a step of -1 from going negative: among 3 songs,
    // index 0 gives (0 - 1 + 3) % 3 = 2, the last one.
    bot.song = list[(now + songs + std::ssize(list)) % std::ssize(list)].id;
    // Reset before play, which would otherwise carry the old song's position over.
    bot.position_ms = 0;
    bot.since_ms = world.clock_ms();
    play(world, bot, Playing);
}

void Music::play(World& world, Bot& bot, State state)
{
    const std::vector<Song>& list = playlists.at(bot.playlist).songs;
    // A song that is still in the list is kept, so a paused bot resumes where it was.
    if (state == Playing && !song_of(bot) && !list.empty())
        bot.song = list.front().id;
    // This must come before since_ms and state change, as position_of reads both. Pausing at clock
    // 12000 after playing from 5000 since 10000 stores 7000.
    bot.position_ms = state == Stopped ? 0 : position_of(world, bot);
    bot.since_ms = world.clock_ms();
    bot.state = state;
    tell_player(world, bot);
}

// Playlist and client permission commands share their handlers, because permissions_of tells them
// apart by cldbid.
const std::vector<Known> music_commands = {
    {"musicbotcreate", create_bot, {"cid"}, "i_permission_modify_power"},
    {"musicbotdelete", with_bot<delete_bot>, {}, "i_permission_modify_power"},
    {"musicbotsetsubscription", with_bot<subscribe>},
    {"musicbotplayerinfo", with_bot<player_info>},
    {"musicbotplayeraction", with_bot<player_action>},
    {"playlistlist", list_playlists},
    {"playlistcreate", create_playlist},
    {"playlistdelete", with_playlist<delete_playlist>, {}, "i_permission_modify_power"},
    {"playlistinfo", with_playlist<playlist_info>},
    {"playlistedit", with_playlist<edit_playlist>, {}, "i_permission_modify_power"},
    {"playlistsetsubscription", with_playlist<subscribe>},
    {"playlistsonglist", with_playlist<list_songs>},
    {"playlistsongadd", with_playlist<add_song>},
    {"playlistsongremove", with_playlist<remove_song>},
    {"playlistsongsetcurrent", with_playlist<choose_song>},
    {"playlistpermlist", with_playlist<list_permissions<false>>},
    {"playlistclientpermlist", with_playlist<list_permissions<true>>},
    {"playlistaddperm", with_playlist<set_permission>, {}, "i_permission_modify_power"},
    {"playlistdelperm", with_playlist<drop_permission>, {}, "i_permission_modify_power"},
    {"playlistclientaddperm", with_playlist<set_permission>, {}, "i_permission_modify_power"},
    {"playlistclientdelperm", with_playlist<drop_permission>, {}, "i_permission_modify_power"},
    {"playlistclientlist", with_playlist<list_permitted>},
};

} // namespace orvane_yorn::standin
