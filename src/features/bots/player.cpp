/*
 * Gathers per tab what the server says of its music bots and puts it together again for whoever
 * asks. `on_row` sorts the rows: what concerns a player goes through `take_player`, songs go into
 * the track lists or the buffer of a playlist that is being loaded. Players are keyed by the bot's
 * database number, and `find_bot` leads there from a client's number. The views start from the
 * client's row, fill its gaps from `details` and let the player's values count most.
 */
#include "features/bots/player.hpp"

#include "session/kept.hpp"
#include "tree/client.hpp"

namespace orvane_yorn::features::bots {
namespace {

// More than any real server has; what comes beyond is left out.
constexpr std::size_t most_bots = 1000, most_songs = 20000, most_playlists = 1000;

// The order matters: the first title that isn't empty is taken. `drop_song` erases by the same
// list, so a key added here can't outlive a change of song.
constexpr std::array title_keys = {"song_metadata_title", "player_title", "song_title"};

const std::string& first_given(const Row& row [[clang::lifetimebound]], std::span<const char* const> keys)
{
    for (const char* key : keys)
        if (!arg(row, key).empty())
            return arg(row, key);
    return arg(row, "");
}

bool is_of_player(std::string_view property)
{
    return property.starts_with("player_") || property.starts_with("song_") || property == "client_playlist_id";
}

void drop_song(Row& row)
{
    for (const char* key : title_keys)
        row.erase(key);
    for (const char* key : {"song_metadata_description", "player_description", "song_description",
                            "song_metadata_thumbnail_url", "song_thumbnail"})
        row.erase(key);
}

bool changes_song(const Row& before, const Row& row)
{
    // A row may tell only what is new, so a key that it lacks is no change: after song 7, a row
    // with just a volume gives false, one with `song_id` 8 gives true.
    auto differs = [&](const char* key) { return row.contains(key) && arg(before, key) != arg(row, key); };
    return differs("song_id") || differs("song_url");
}

// The server may leave the playlist out; while one is being loaded, nobody can tell which is meant.
std::int64_t playlist_of(const Tab& tab, const TabBots& bots, const Row& row)
{
    return num(row, "playlist_id", tab.awaits("playlistsonglist") ? 0 : bots.last_loaded);
}

void take_song(Tab& tab, TabBots& bots, const Row& row)
{
    const auto list = bots.tracks.find(playlist_of(tab, bots, row));
    // No list is begun here: one with a single song would pass for the whole playlist.
    if (list == bots.tracks.end() || num(row, "song_id") <= 0)
        return;
    Track track = track_from(row);
    // A known song is replaced where it stands, which keeps its place, avoids duplicates and works
    // in a full list too.
    const auto known = std::ranges::find(list->second, track.id, &Track::id);
    if (known != list->second.end())
        *known = std::move(track);
    else if (list->second.size() < most_songs)
        list->second.push_back(std::move(track));
}

// False when the song's playlist isn't being loaded.
bool keep_for_loading(Tab& tab, TabBots& bots, const Row& row)
{
    const auto loading = bots.loading.find(playlist_of(tab, bots, row));
    if (loading == bots.loading.end())
        return false;
    auto& [added, removed] = loading->second;
    if (added.size() < most_songs)
        added.push_back(track_from(row));
    // True even if the song was over the limit: the answer is about the playlist, not about the
    // song.
    return true;
}

void drop_track(Tab& tab, TabBots& bots, const Row& row)
{
    const std::int64_t playlist = playlist_of(tab, bots, row), song = num(row, "song_id");
    auto is_it = [&](const Track& track) { return track.id == song; };
    if (const auto list = bots.tracks.find(playlist); list != bots.tracks.end())
        std::erase_if(list->second, is_it);
    if (const auto loading = bots.loading.find(playlist); loading != bots.loading.end()) {
        std::erase_if(loading->second.added, is_it);
        // Noted even if `added` had no such song, since the server's answer may still list it.
        loading->second.removed.insert(song);
    }
}

// A channel's file has an address such as "cid=5 path=\/ name=Evening\sbell.wav".
std::string file_at(const std::string& url)
{
    // The word in front serves as the command's name, so that `cid` is read as the first
    // parameter. Other addresses aren't parsed and give "".
    const auto parts = url.starts_with("cid=") ? codec::parse("song " + url) : codec::Line();
    return parts.empty() ? "" : arg(parts[0].row, "name");
}

} // namespace

std::size_t TabBots::kept_bytes() const
{
    std::size_t bytes = 0;
    for (const auto* table : {&details, &players, &playlist_infos})
        for (const auto& [id, row] : *table)
            bytes += bytes_of(row);
    auto weigh = [&bytes](const std::vector<Track>& list) {
        for (const Track& track : list)
            bytes += sizeof track + track.title.size() + track.description.size() + track.url.size()
                + track.thumbnail.size();
    };
    for (const auto& [id, list] : tracks)
        weigh(list);
    for (const auto& [id, list] : loading)
        weigh(list.added);
    return bytes;
}

json Track::to_json() const
{
    json record = {{"id", id}, {"title", title}, {"description", description}, {"url", url}, {"duration", duration}};
    add_known(record, {{"thumbnailUrl", thumbnail}});
    return record;
}

Track track_from(const Row& row)
{
    Track track{.id = num(row, "song_id"),
                .title = first_given(row, std::array{"song_metadata_title", "song_title", "song_url"}),
                .description =
                    first_given(row, std::array{"song_metadata_description", "song_description", "song_url_loader"}),
                .url = arg(row, "song_url"),
                .thumbnail = arg(row, "song_metadata_thumbnail_url"),
                .duration = leading_num(row, "song_metadata_length", leading_num(row, "song_length"))};
    // The address was the last choice for a title, so being equal to it means that there was no
    // real one. A channel's file then gets its file name; a web address stays as the title.
    if (track.title == track.url)
        if (std::string file = file_at(track.url); !file.empty())
            track.title = std::move(file);
    if (track.title.empty())
        track.title = stand_in_title(track.id);
    if (track.thumbnail == "none")
        track.thumbnail.clear();
    return track;
}

std::optional<Bot> find_bot(Tab& tab, std::int64_t client_id)
{
    const TabBots& bots = tab.part<TabBots>();
    Row row = tab.clients[client_id];
    if (row.empty())
        return {};
    // `insert` keeps keys that are there, so the client's own row wins and `details` only fill
    // gaps.
    if (const auto told = bots.details.find(client_id); told != bots.details.end())
        row.insert(told->second.begin(), told->second.end());
    // The tree wants a playlist with a number before it shows somebody as a bot.
    const bool is_bot = tree::Client(row).type == tree::music_bot
        || (row.contains("client_playlist_id") && arg(row, "client_playlist_id") != "0");
    const Bot bot = {{.client_id = client_id,
                      .database_id = num(row, "client_database_id"),
                      .nickname = arg(row, "client_nickname")},
                     fmt::format("u-{}", client_id)};
    return is_bot && bot.database_id > 0 ? std::optional(bot) : std::nullopt;
}

const std::string& given_title(const Row& row)
{
    return first_given(row, title_keys);
}

std::string stand_in_title(std::int64_t song)
{
    return fmt::format("Titel {}", song);
}

Row client_view(Tab& tab, const Bot& bot)
{
    const TabBots& bots = tab.part<TabBots>();
    Row view = tab.clients[bot.client_id];
    if (const auto told = bots.details.find(bot.client_id); told != bots.details.end())
        view.insert(told->second.begin(), told->second.end());
    // If the client's row is at song 7 with a title and the player at 8, that title must go, or
    // `player_view` would show it for song 8 until the player brings its own.
    if (const auto player = bots.players.find(bot.database_id);
        player != bots.players.end() && changes_song(view, player->second))
        drop_song(view);
    return view;
}

Row player_view(Tab& tab, const Bot& bot)
{
    Row view = client_view(tab, bot);
    const TabBots& bots = tab.part<TabBots>();
    if (const auto player = bots.players.find(bot.database_id); player != bots.players.end())
        for (const auto& [key, value] : player->second)
            view[key] = value;
    return view;
}

// Points into the stored list, so it holds just until that list changes; don't keep it across a
// wait. Null if the playlist isn't loaded or lacks the song.
const Track* find_track(Tab& tab, const Row& view)
{
    const auto& tracks = tab.part<TabBots>().tracks;
    const auto list = tracks.find(num(view, "client_playlist_id"));
    if (list == tracks.end())
        return nullptr;
    const auto track = std::ranges::find(list->second, num(view, "song_id"), &Track::id);
    return track == list->second.end() ? nullptr : &*track;
}

bool is_title_missing(Tab& tab, const Row& view)
{
    const std::int64_t song = num(view, "song_id");
    const Track* track = find_track(tab, view);
    const std::string& given = given_title(view);
    const std::string title = given.empty() && track ? track->title : given;
    // Without a song nothing is missing. For song 9, "", "Titel 9" and its own address all count
    // as no title.
    return song > 0 && (title.empty() || title == stand_in_title(song) || title == arg(view, "song_url"));
}

void take_player(Tab& tab, std::int64_t database_id, const Row& row)
{
    TabBots& bots = tab.part<TabBots>();
    // The limit turns away new bots only; known ones are still updated.
    if (database_id <= 0 || (!bots.players.contains(database_id) && bots.players.size() >= most_bots))
        return;
    Row& player = bots.players[database_id];
    // Has to come before the merge below, after which the old and the new song can't be told
    // apart.
    if (changes_song(player, row)) {
        drop_song(player);
        // A new number without an address would else be paired with the old song's address.
        if (!row.contains("song_url"))
            player.erase("song_url");
        bots.title_lookups.erase({database_id, num(row, "song_id")});
    }
    for (const auto& [key, value] : row)
        player[key] = value;
}

void take_client(Tab& tab, std::int64_t client_id, const Row& row)
{
    // People have a playlist too: the one with the number 0.
    const bool has_player = std::ranges::any_of(row, [](const auto& entry) {
        return is_of_player(entry.first) && !(entry.first == "client_playlist_id" && entry.second == "0");
    });
    // `find_bot` reads `tab.clients`, so the client's row must be in there before this is called.
    const std::optional<Bot> bot = has_player ? find_bot(tab, client_id) : std::nullopt;
    if (!bot)
        return;
    Row of_player = row;
    // A nickname kept with the player would later cover a newer one in `player_view`.
    std::erase_if(of_player, [](const auto& entry) { return !is_of_player(entry.first); });
    take_player(tab, bot->database_id, of_player);
}

void on_row(Tab& tab, const codec::ParsedCommand& item)
{
    const std::string_view name = item.name;
    if (!name.starts_with("notify") && name != "initserver")
        return;
    TabBots& bots = tab.part<TabBots>();
    if (name == "initserver") {
        // A new session starts from nothing. Assigning in place keeps the reference `bots` valid
        // below.
        bots = {};
        tab.part<session::Kept>().by_feature["bots"] = [](Tab& it) { return it.part<TabBots>().kept_bytes(); };
    }
    if (name.starts_with("notifymusic"))
        take_player(tab, num(item.row, "bot_id"), item.row);
    else if (name == "notifyclientupdated" || name == "notifycliententerview")
        take_client(tab, num(item.row, "clid"), item.row);
    else if (name == "notifyclientleftview")
        bots.details.erase(num(item.row, "clid"));
    else if (name == "notifyplaylistsonglist" || name == "notifyplaylistsongadd") {
        // Called before the test, since a song added during a load goes to both: into the buffer
        // and into the list kept so far. Rows of the song list itself are only buffered while
        // loading.
        const bool is_loading = keep_for_loading(tab, bots, item.row);
        if (!is_loading || name == "notifyplaylistsongadd")
            take_song(tab, bots, item.row);
    } else if (name == "notifyplaylistsongremove")
        drop_track(tab, bots, item.row);
    else if (name == "notifyplaylistinfo" && bots.playlist_infos.size() < most_playlists)
        bots.playlist_infos[num(item.row, "playlist_id")] = item.row;
}

} // namespace orvane_yorn::features::bots
