/*
 * Keeps the tab's knowledge of a bot up to date and builds from it what the page shows. ask_about
 * asks the server as much as the InfoMode demands, then looks the bot up again; require_info hands
 * the result to commands, and get_info turns it into JSON. Answers land in the tab's TabBots,
 * which the views, titles and song lists are read from. Other coroutines can change that state
 * during any co_await, so what was read before a wait has to be looked up again after it.
 */
#include "features/bots/panel.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "link/refusals.hpp"
#include "runtime/wait.hpp"
#include "session/directory.hpp"

#include <cmath>
#include <set>

namespace orvane_yorn::features::bots {
namespace {

// How long load_playlist waits after an empty list, for songs that are reported separately.
constexpr Loop::Time patience_for_late_songs = 250ms;

// The panel asks every few seconds, so the same trouble is told once, until it is over.
Task<std::optional<Rows>> ask_quietly(TabRef tab, link::Command command, std::string_view trouble)
{
    command.is_by_itself = true;
    // Trouble is told apart by command and id, so a failure for bot 5 doesn't silence the same one
    // for bot 6. The command therefore needs at least one parameter, and its first must be that
    // id.
    const std::pair about(command.name, parse_integer(command.parameters.front().second).value_or(0));
    const Result<Rows> answer = co_await tab->ask(command);
    auto& complained = tab->part<TabBots>().complained;
    if (answer) {
        // Forgetting the complaint lets the next failure be told again.
        complained.erase(about);
        co_return *answer;
    }
    // A lost connection or a question without an answer isn't logged. It isn't remembered either,
    // as the insert below is then skipped, so a later refusal is still told.
    const bool is_of_connection = !tab->connected() || link::is_unanswered(answer.error());
    if (!is_of_connection && complained.insert(about).second)
        tab->log(fmt::format("{}: {}", tab->t(trouble), tab->directory.texts.t(answer.error())), session::Level::Warn);
    // No value means failure, which load_playlist must tell apart from an empty list.
    co_return std::nullopt;
}

Task<> ask_player(TabRef tab, std::int64_t database_id)
{
    const auto rows =
        co_await ask_quietly(tab, {"musicbotplayerinfo", {{"bot_id", database_id}}}, "event.botLoadFailed");
    for (const Row& row : rows.value_or(Rows()))
        take_player(*tab, database_id, row);
}

Task<> ask_client(TabRef tab, session::Person bot)
{
    const Result<Row> row = co_await session::client_row(*tab, bot);
    // The number is looked up after the wait, because the client may have left or come back under
    // another one meanwhile. The details are stored under the number it has now.
    const std::int64_t now = session::client_now(*tab, bot).value_or(0);
    if (!row || now <= 0)
        co_return;
    tab->part<TabBots>().details[now] = *row;
    take_client(*tab, now, *row);
}

// The subscription comes first, so that changes during the questions that follow are told as well.
// The player is asked before the view is taken, as its answer may bring the song and playlist that
// the view shows. The songs are fetched only if none are known or the current title is missing.
Task<> load(TabRef tab, Bot bot)
{
    co_await ask_quietly(tab, {"musicbotsetsubscription", {{"bot_id", bot.database_id}}},
                         "event.botSubscriptionFailed");
    co_await ask_player(tab, bot.database_id);
    const Row view = player_view(*tab, bot);
    const std::int64_t playlist = num(view, "client_playlist_id");
    const auto& tracks = tab->part<TabBots>().tracks;
    const auto list = tracks.find(playlist);
    if (list == tracks.end() || list->second.empty() || is_title_missing(*tab, view))
        co_await load_playlist(tab, playlist);
}

// Does less than load, since it runs often. A playlist not seen before gets an empty entry in
// tracks at once, which marks it as seen: later refreshes don't load it again on that account,
// even if loading failed.
Task<> refresh(TabRef tab, Bot bot)
{
    co_await ask_player(tab, bot.database_id);
    const Row view = player_view(*tab, bot);
    const std::int64_t playlist = num(view, "client_playlist_id");
    // Somebody has given the bot another playlist.
    if (playlist > 0 && tab->part<TabBots>().tracks.try_emplace(playlist).second)
        co_await load_playlist(tab, playlist);
    // Without a length or a way to seek, the client itself is asked instead of the playlist. Only
    // an explicit "0" counts as not seekable; a missing value doesn't.
    if (arg(view, "player_seekable") == "0" || leading_num(view, "player_max_index") <= 0)
        co_return co_await ask_client(tab, bot);
    // Each pair of bot and song leads to one lookup here. If song 12 of bot 7 still has no title
    // after it, the next refresh finds the pair in the set and leaves the playlist alone.
    const bool is_new = is_title_missing(*tab, view)
        && tab->part<TabBots>().title_lookups.emplace(bot.database_id, num(view, "song_id")).second;
    if (is_new)
        co_await load_playlist(tab, playlist);
}

Task<std::optional<Bot>> ask_about(TabRef tab, Bot named, InfoMode mode)
{
    // Resolves the client's number anew on each call, as it can change during the waits. The
    // caller's own way of writing the reference, "7" or "u-7", is kept only while the bot still
    // has the client number it was named by.
    auto find = [&] {
        std::optional<Bot> bot = find_bot(*tab, session::client_now(*tab, named).value_or(0));
        if (bot && bot->client_id == named.client_id)
            bot->reference = named.reference;
        return bot;
    };
    // Comes before the first lookup, so that find already sees what the answer brought.
    if (mode == InfoMode::Load && tab->connected())
        co_await ask_client(tab, named);
    const std::optional<Bot> bot = find();
    if (bot && tab->connected() && mode == InfoMode::Load)
        co_await load(tab, *bot);
    if (bot && tab->connected() && mode == InfoMode::Refresh)
        co_await refresh(tab, *bot);
    // It may have left meanwhile.
    co_return find();
}

// The state is the index: 2 gives "Wiedergabe", while -1 and 5 give "Unbekannt".
std::string_view state_text(std::int64_t state)
{
    constexpr std::string_view texts[] = {"Schläft", "Lädt", "Wiedergabe", "Pausiert", "Gestoppt"};
    return state >= 0 && state < std::ssize(texts) ? texts[state] : "Unbekannt";
}

// The server writes it as a share: "0.5".
std::int64_t volume_in(const Row& view)
{
    // A missing or unreadable volume counts as full, so 100. Rounding matters because 0.29 * 100
    // comes out just below 29 and would otherwise be cut to 28.
    const double share = parse_decimal(trim(arg(view, "player_volume"))).value_or(1);
    return saturate(std::round((std::isfinite(share) ? share : 1) * 100));
}

// A stream's own title changes with every song, and says more than the name under which it is on the playlist.
std::string title_of(Tab& tab, const Bot& bot, const Row& view, const Track* track)
{
    const auto& players = tab.part<TabBots>().players;
    const auto player = players.find(bot.database_id);
    const std::string by_player = player == players.end() ? "" : given_title(player->second);
    const std::string by_client = given_title(client_view(tab, bot));
    const bool is_named = track && track->title != stand_in_title(track->id) && track->title != track->url;
    const std::string listed = is_named ? track->title : "";
    // A title that only repeats the listed name tells nothing new and is passed over. With "Radio"
    // on the list, a player that reports "Song A" gives "Song A"; one that reports "Radio" falls
    // through to the list below.
    for (const std::string& title : {by_player, by_client})
        if (!title.empty() && title != listed)
            return title;
    for (const std::string& title : {listed, arg(view, "song_url"), arg(view, "player_description")})
        if (!title.empty())
            return title;
    return {};
}

// The song's own picture goes first, then the player's, then the track's. "none" counts as no
// picture, and track may be null.
std::string thumbnail_in(const Row& view, const Track* track)
{
    const std::string& of_song = arg(view, "song_metadata_thumbnail_url");
    if (!of_song.empty() && of_song != "none")
        return of_song;
    const std::string& of_player = arg(view, "song_thumbnail");
    return of_player.empty() && track ? track->thumbnail : of_player;
}

// Nothing is awaited here, so the whole record shows one moment. The playlist stays an empty array
// while its songs aren't known.
json panel(Tab& tab, const Bot& bot)
{
    const Row view = player_view(tab, bot);
    const Track* track = find_track(tab, view);
    json record = {{"id", bot.reference},
                   {"name", bot.nickname},
                   {"clientId", bot.client_id},
                   {"botDatabaseId", bot.database_id},
                   {"playerState", leading_num(view, "player_state")},
                   {"state", state_text(leading_num(view, "player_state"))},
                   {"volume", volume_in(view)},
                   {"replayIndex", leading_num(view, "player_replay_index")},
                   {"bufferedIndex", leading_num(view, "player_buffered_index")},
                   {"maxIndex", leading_num(view, "player_max_index")},
                   {"seekable", flag(view, "player_seekable")},
                   {"playlistId", num(view, "client_playlist_id")},
                   {"playlist", json::array()}};
    const auto& tracks = tab.part<TabBots>().tracks;
    if (const auto list = tracks.find(num(view, "client_playlist_id")); list != tracks.end())
        for (const Track& song : list->second)
            record["playlist"].push_back(song.to_json());
    add_known(record,
              {{"currentTrackId", num(view, "song_id")},
               {"currentTrack", title_of(tab, bot, view, track)},
               {"currentTrackUrl", arg(view, "song_url")},
               {"thumbnailUrl", thumbnail_in(view, track)}});
    return record;
}

// "u-7" or "7"; 0 for anything else.
std::int64_t client_of(std::string_view reference)
{
    std::string_view digits = trim(reference);
    if (constexpr std::string_view prefix = "u-"; digits.starts_with(prefix))
        digits.remove_prefix(prefix.size());
    // Keeps out signs and mixed text: "u-7" leaves "7" and gives 7, but "-7" and "u-7a" give 0.
    const bool is_number = std::ranges::all_of(digits, [](char c) { return g_ascii_isdigit(c); });
    return is_number ? parse_integer(digits).value_or(0) : 0;
}

} // namespace

// Reports no error: what is missing or unreadable becomes 0, and the lookup decides whether there
// is such a bot.
Bot bot_in(const json& payload)
{
    const std::string reference = id_text(payload, "botId");
    return {{.client_id = client_of(reference), .database_id = integer(payload, "botDatabaseId").value_or(0)},
            reference};
}

Task<Result<NamedBot>> require_info(Ctx ctx, Bot named, InfoMode mode)
{
    if (!ctx.tab)
        co_return not_connected();
    const std::optional<Bot> bot = co_await ask_about(ctx.tab, named, mode);
    if (!bot)
        co_return fail("error.botMissing");
    // The playlist and position are copies from after the asking. The playlist may be 0, which
    // only require_playlist turns into an error.
    const Row view = player_view(*ctx.tab, *bot);
    co_return NamedBot{*bot, num(view, "client_playlist_id"), leading_num(view, "player_replay_index")};
}

Task<Result<NamedBot>> require_playlist(Ctx ctx, Bot named, InfoMode mode)
{
    Result<NamedBot> bot = co_await require_info(std::move(ctx), std::move(named), mode);
    if (bot && bot->playlist < 1)
        co_return fail("error.botPlaylistMissing");
    co_return bot;
}

// Unlike require_info, a bot that isn't found is an answer here, null, and not an error.
Task<Reply> get_info(Ctx ctx, Bot named, InfoMode mode)
{
    if (!ctx.tab)
        co_return not_connected();
    const std::optional<Bot> bot = co_await ask_about(ctx.tab, named, mode);
    co_return bot ? panel(*ctx.tab, *bot) : json();
}

Task<Reply> refreshed(Ctx ctx, Bot named)
{
    return get_info(std::move(ctx), std::move(named), InfoMode::Refresh);
}

Task<> load_playlist(TabRef tab, std::int64_t playlist)
{
    // The entry in loading keeps a second load of the same playlist out, and holds the songs added
    // and removed while this one runs. It is made last, so a call that is turned away leaves none
    // behind.
    if (playlist <= 0 || !tab->connected() || !tab->part<TabBots>().loading.try_emplace(playlist).second)
        co_return;
    tab->part<TabBots>().last_loaded = playlist;
    // Subscribing before asking for the list leaves no gap in which a change would go unnoticed.
    // The list is fetched even if this fails.
    co_await ask_quietly(tab, {"playlistsetsubscription", {{"playlist_id", playlist}}},
                         "event.playlistSubscriptionFailed");

    link::Command list{.name = "playlistsonglist",
                       .parameters = {{"playlist_id", playlist}, {"extract-metadata", "1"}},
                       .gather = {"notifyplaylistsonglist"},
                       .is_harmless = link::is_empty_or_shortened,
                       .identity = {"song_id"}};
    const std::optional<Rows> rows = co_await ask_quietly(tab, std::move(list), "event.playlistLoadFailed");
    if (rows && rows->empty())
        co_await sleep(patience_for_late_songs);

    TabBots& bots = tab->part<TabBots>();
    // Taken out after the last wait and before any return, so the playlist can be loaded again
    // even after a failure. If the answer failed or the entry is gone, the known songs stay.
    const auto loaded = bots.loading.extract(playlist);
    if (!rows || !loaded)
        co_return;
    std::vector<Track> tracks;
    // Starting with the removed ids keeps those songs from coming back, and each id is taken once.
    // With 4 removed, 3, 4 and 5 listed, and 5 and 6 added meanwhile, the result is 3, 5, 6.
    std::set<std::int64_t> known = loaded.mapped().removed;
    auto add = [&](Track track) {
        if (track.id > 0 && known.insert(track.id).second)
            tracks.push_back(std::move(track));
    };
    for (const Row& row : *rows)
        add(track_from(row));
    for (const Track& track : loaded.mapped().added)
        add(track);
    bots.tracks[playlist] = std::move(tracks);
}

} // namespace orvane_yorn::features::bots
