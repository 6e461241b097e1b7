/*
 * Carries out the page's calls on playlists and their songs, which the table at the end leads
 * here. Handlers check the payload first, then find the bot or playlist, then send the command;
 * `CO_TRY` ends them at the first failure, so later steps can rely on the earlier ones. The
 * commands on songs end with a reload or refresh, so that the tab's `TabBots` follows the server.
 * Deleting and editing first make sure which playlist the user meant.
 */
#include "features/app.hpp"
#include "features/bots/commands.hpp"
#include "link/refusals.hpp"
#include "protocol/escape.hpp"
#include "session/event_log.hpp"

namespace orvane_yorn::features::bots {
namespace {

json playlist_record(const Row& row)
{
    constexpr std::pair<const char*, const char*> numbers[] = {
        {"id", "playlist_id"},
        {"type", "playlist_type"},
        {"ownerDatabaseId", "playlist_owner_dbid"},
        {"botDatabaseId", "playlist_bot_id"},
        {"neededPowerModify", "needed_power_modify"},
        {"neededPowerPermissionModify", "needed_power_permission_modify"},
        {"neededPowerDelete", "needed_power_delete"},
        {"neededPowerSongAdd", "needed_power_song_add"},
        {"neededPowerSongMove", "needed_power_song_move"},
        {"neededPowerSongRemove", "needed_power_song_remove"},
    };
    // Null instead of a record when the row has no positive number, as nothing could name that
    // playlist later.
    if (num(row, "playlist_id") <= 0)
        return nullptr;
    json record = {{"title", arg(row, "playlist_title")}, {"ownerName", arg(row, "playlist_owner_name")}};
    for (const auto& [key, property] : numbers)
        record[key] = leading_num(row, property);
    return record;
}

// For the commands that name a song of a bot's playlist: the one that the page shows.
Task<Result<NamedBot>> bot_with_playlist(Ctx ctx, Bot named)
{
    // What is remembered is tried first, as the song was picked from the playlist on show; a
    // refresh follows only if that fails.
    Result<NamedBot> bot = co_await require_playlist(ctx, named, InfoMode::Cached);
    if (!bot)
        bot = co_await require_playlist(ctx, named, InfoMode::Refresh);
    if (!bot && ctx.tab)
        co_return fail("error.botPlaylistMissing");
    co_return bot;
}

link::Parameters song_on(std::int64_t playlist, std::int64_t song)
{
    return {{"playlist_id", playlist}, {"song_id", song}};
}

Task<Reply> add(Ctx ctx, std::int64_t playlist, std::string url, std::string type, std::string log_line)
{
    link::Command command{"playlistsongadd",
                          {{"playlist_id", playlist}, {"url", std::move(url)}, {"type", std::move(type)}}};
    CO_TRY(co_await exec(ctx, std::move(command)));
    // The song is on the playlist by now, so the answer is null whatever the reload brings.
    co_await load_playlist(ctx.tab, playlist);
    ctx.tab->log(std::move(log_line));
    co_return nullptr;
}

Task<Reply> select_track(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    const std::int64_t song = integer(payload, "trackId").value_or(0);
    if (song <= 0)
        co_return fail("error.invalid", {{"detail", "Ungültiger Titel"}});
    const NamedBot bot = CO_TRY(co_await bot_with_playlist(ctx, bot_in(payload)));
    // Choosing the song and acting on the player are two commands. In the other order the action
    // would still meet the old song; if the choice is refused, the action isn't sent.
    CO_TRY(co_await exec(ctx, {"playlistsongsetcurrent", song_on(bot.playlist, song)}));
    const link::Parameters play = {{"bot_id", bot.database_id}, {"action", "1"}};
    CO_TRY(co_await exec(ctx, {"musicbotplayeraction", play}));
    co_return co_await refreshed(ctx, bot);
}

Task<Reply> add_song(Ctx ctx, json payload)
{
    const std::string url = text(payload, "url");
    if (url.empty())
        co_return fail("error.missing", {{"detail", "URL fehlt"}});
    // Refreshed at once, unlike in `bot_with_playlist`: the song goes to the playlist that the bot
    // has now.
    const NamedBot bot = CO_TRY(co_await require_playlist(ctx, bot_in(payload), InfoMode::Refresh));
    co_return co_await add(ctx, bot.playlist, url, "url", ctx.app->t("event.songAdded"));
}

// A file of a channel. Its address is a text of its own, escaped in itself.
Task<Reply> add_file_song(Ctx ctx, json payload)
{
    const std::string name = text(payload, "name"), path = opt_text(payload, "path").value_or("/");
    if (name.empty())
        co_return fail("error.missing", {{"detail", "Dateiname fehlt"}});
    const NamedBot bot = CO_TRY(co_await require_playlist(ctx, bot_in(payload), InfoMode::Refresh));
    const std::optional<std::int64_t> channel = channel_id(payload, "channelId");
    if (!channel)
        co_return fail("error.invalid", {{"detail", "Ungültiger Channel"}});
    const std::string folder = path.starts_with('/') ? path : "/" + path;
    // Both texts are escaped here so that a space can't end them early: channel 5, "/" and
    // "Evening bell.wav" give "cid=5 path=\/ name=Evening\sbell.wav". That is the form which
    // `file_at` reads back.
    const std::string address =
        fmt::format("cid={} path={} name={}", *channel, protocol::escape_cmd(folder), protocol::escape_cmd(name));
    co_return co_await add(ctx, bot.playlist, address, "channel",
                           ctx.app->t("event.fileAddedToPlaylist", {{"name", session::without_client_links(name)}}));
}

Task<Reply> remove_song(Ctx ctx, json payload)
{
    const auto named = integer(payload, "trackId");
    // `songId` counts only if `trackId` is no integer: with `trackId` 0 and `songId` 5 the call is
    // refused.
    const std::int64_t song = named ? *named : integer(payload, "songId").value_or(0);
    if (song <= 0)
        co_return fail("error.invalid", {{"detail", "Ungültiger Titel"}});
    const NamedBot bot = CO_TRY(co_await bot_with_playlist(ctx, bot_in(payload)));
    CO_TRY(co_await exec(ctx, {"playlistsongremove", song_on(bot.playlist, song)}, ctx.app->t("event.songRemoved")));
    // `drop_track` does the same on the notification, but that may come later; erasing twice does
    // no harm.
    std::erase_if(ctx.tab->part<TabBots>().tracks[bot.playlist], [&](const Track& track) { return track.id == song; });
    co_return co_await refreshed(ctx, bot);
}

Task<Reply> playlist_list(Ctx ctx)
{
    const Rows rows = CO_TRY(co_await ctx.ask({.name = "playlistlist",
                                               .gather = {"notifyplaylistlist"},
                                               .is_harmless = link::is_empty_or_shortened,
                                               .identity = {"playlist_id"}}));
    co_return list_of(rows, playlist_record);
}

Task<Reply> playlist_create(Ctx ctx)
{
    const Rows rows = CO_TRY(co_await ctx.ask({.name = "playlistcreate", .gather = {"notifyplaylistcreated"}}));
    // The number comes with the notification. Without it the page couldn't name the new playlist,
    // so that counts as a failure though the command itself went through.
    const std::int64_t id = rows.empty() ? 0 : num(rows.front(), "playlist_id");
    if (id <= 0)
        co_return fail("error.playlistIdMissing");
    ctx.tab->log(ctx.app->t("event.playlistCreated"));
    co_return id;
}

// The playlist that the user saw.
Task<Result<std::int64_t>> meant_playlist(Ctx ctx, json payload)
{
    const std::int64_t id = CO_TRY(playlist_in(payload));
    // The playlist may have changed since the page showed it, so a freshly fetched title is
    // compared with what the user saw. If no title can be had, the number alone decides.
    if (payload.contains("seen"))
        if (const Result<Row> info = co_await fetch_playlist_info(ctx, id); info && info->contains("playlist_title"))
            CO_TRY(is_still(payload, arg(*info, "playlist_title")));
    co_return id;
}

Task<Reply> playlist_delete(Ctx ctx, json payload)
{
    const std::int64_t id = CO_TRY(co_await meant_playlist(ctx, payload));
    co_return co_await exec(ctx, {"playlistdelete", {{"playlist_id", id}}}, ctx.app->t("event.playlistDeleted"));
}

Task<Reply> playlist_info(Ctx ctx, json payload)
{
    const std::int64_t id = CO_TRY(playlist_in(payload));
    const Result<Row> info = co_await fetch_playlist_info(ctx, id);
    co_return info ? Reply(json(*info)) : fail(info.error());
}

Task<Reply> playlist_edit(Ctx ctx, json payload)
{
    const std::int64_t id = CO_TRY(co_await meant_playlist(ctx, payload));
    link::Parameters parameters = {{"playlist_id", id}};
    // Only what the payload holds is sent, so a text that it leaves out isn't touched.
    for (const auto& [key, property] : {std::pair("title", "playlist_title"), {"description", "playlist_description"}})
        if (const auto value = opt_text(payload, key))
            parameters.emplace_back(property, *value);
    Reply edited = co_await exec(ctx, {"playlistedit", parameters});
    // The remembered row still holds the old texts; `fetch_playlist_info` fills it again. After a
    // refusal it stays.
    if (edited)
        ctx.tab->part<TabBots>().playlist_infos.erase(id);
    co_return edited;
}

} // namespace

Result<std::int64_t> playlist_in(const json& payload)
{
    const std::int64_t id = integer(payload, "playlistId").value_or(0);
    // A missing, zero or negative number ends in the same error, so callers go on with positive
    // ones only.
    return id > 0 ? Result<std::int64_t>(id) : fail("error.invalid", {{"detail", "Ungültige Playlist"}});
}

Task<Result<Row>> fetch_playlist_info(Ctx ctx, std::int64_t playlist)
{
    const Rows rows = CO_TRY(co_await ctx.ask({.name = "playlistinfo",
                                               .parameters = {{"playlist_id", playlist}},
                                               .is_harmless = link::is_empty_or_shortened}));
    // Stores the row and returns a copy of it. An answer without rows is kept as an empty row, so
    // callers must look for a key before they rely on it.
    co_return ctx.tab->part<TabBots>().playlist_infos[playlist] = rows.empty() ? Row() : rows.front();
}

const Commands playlist_commands = {
    {"bot:select-track", select_track},       {"bot:add-song", add_song},
    {"bot:add-file-song", add_file_song},     {"bot:remove-song", remove_song},
    {"bot:playlist-list", playlist_list},     {"bot:playlist-create", playlist_create},
    {"bot:playlist-delete", playlist_delete}, {"bot:playlist-info", playlist_info},
    {"bot:playlist-edit", playlist_edit},
};

} // namespace orvane_yorn::features::bots
