/*
 * Turns the page's calls about a music bot into server commands and shapes the answers. Apart from
 * create, the named handlers first resolve the payload to a NamedBot through require_info, whose
 * mode decides how much the server is asked before. Player actions, jumps and volume changes then
 * go through exec_and_show, which answers with the bot's refreshed panel. The settings calls read
 * and write properties of the client and of its playlist together.
 */
#include "base/number.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "features/bots/commands.hpp"
#include "runtime/wait.hpp"
#include "session/event_log.hpp"

#include <cmath>

namespace orvane_yorn::features::bots {
namespace {

// The number of an action is sent as it is, so the order counts: Play is 1, Rewind is 6. The first
// five must also keep the order of the names in player_action.
enum class Action { Stop, Play, Pause, Next, Previous, Forward, Rewind };

// One jump within a song is over before the next begins.
struct Seeking : Gate {};

link::Command player_command(const NamedBot& bot, Action action)
{
    return {"musicbotplayeraction", {{"bot_id", bot.database_id}, {"action", int(action)}}};
}

// Sends the command, and answers what the bot is like afterwards.
Task<Reply> exec_and_show(Ctx ctx, link::Command command, Bot bot)
{
    CO_TRY(co_await exec(ctx, std::move(command)));
    co_return co_await refreshed(ctx, bot);
}

// A flag that the payload leaves out isn't sent, so the server keeps its value; an explicit false
// is sent.
void add_flag(link::Parameters& parameters, const json& payload, std::string_view key, std::string property)
{
    if (const auto value = opt_boolean(payload, key))
        parameters.emplace_back(std::move(property), *value);
}

Task<Reply> create(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    const std::optional<std::int64_t> channel = channel_id(payload, "channelId");
    if (!channel)
        co_return fail("error.invalid", {{"detail", "Ungültiger Channel"}});
    co_return co_await exec(ctx, {"musicbotcreate", {{"cid", *channel}}}, ctx.app->t("event.botCreated"));
}

Task<Reply> remove(Ctx ctx, json payload)
{
    const NamedBot bot = CO_TRY(co_await require_info(ctx, bot_in(payload), InfoMode::Load));
    co_return co_await exec(ctx, {"musicbotdelete", {{"bot_id", bot.database_id}}}, ctx.app->t("event.botDeleted"));
}

Task<Reply> rename(Ctx ctx, json payload)
{
    const std::string name = text(payload, "name");
    if (name.empty())
        co_return fail("error.missing", {{"detail", "Name fehlt"}});
    const NamedBot bot = CO_TRY(co_await require_info(ctx, bot_in(payload), InfoMode::Load));
    // The server gets the name as it was given; only the text for the log has client links taken
    // out.
    co_return co_await exec(ctx, {"clientedit", {{"clid", bot}, {"client_nickname", name}}},
                            ctx.app->t("event.botRenamed", {{"name", session::without_client_links(name)}}));
}

Task<Reply> player_action(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    // The position in this list becomes the Action, so "pause" at index 2 is Action::Pause.
    // Forward and Rewind are left out because they need a distance, which seek works out.
    constexpr std::array actions = {"stop", "play", "pause", "next", "previous"};
    const auto action = std::ranges::find(actions, text(payload, "action"));
    if (action == actions.end())
        co_return fail("error.invalid", {{"detail", "Ungültige Bot-Aktion"}});
    // Quick clicks take effect in their order, so the server isn't asked anything before.
    const NamedBot bot = CO_TRY(co_await require_info(ctx, bot_in(payload), InfoMode::Cached));
    co_return co_await exec_and_show(ctx, player_command(bot, Action(action - actions.begin())), bot);
}

// A bot can only be told how far to go from where it is, so two jumps can't overlap.
Task<Reply> seek(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    if (!member(payload, "position").is_number())
        co_return fail("error.invalid", {{"detail", "Ungültige Position"}});
    // The pass is taken before the position is asked for and kept until the coroutine ends, so the
    // next jump measures from where this one led. The gate belongs to the tab, so jumps of
    // different bots wait for each other too.
    const Gate::Pass pass = co_await ctx.tab->part<Seeking>().enter();
    const NamedBot bot = CO_TRY(co_await require_info(ctx, bot_in(payload), InfoMode::Refresh));
    // The distance is rounded to whole units and its sign picks the direction. With the player at
    // 90, position 61.6 gives -28.4, so -28: a Rewind by 28 units. Position 95.4 gives a Forward
    // by 5.
    const std::int64_t way = saturate(std::round(*number(payload, "position") - double(bot.replay_index)));
    // The bot is already there. The refresh just before has brought the state up to date, so the
    // panel is built without asking again.
    if (way == 0)
        co_return co_await get_info(ctx, bot, InfoMode::Cached);
    link::Command command = player_command(bot, way > 0 ? Action::Forward : Action::Rewind);
    command.parameters.emplace_back("units", std::abs(way));
    co_return co_await exec_and_show(ctx, std::move(command), bot);
}

Task<Reply> set_volume(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    if (!member(payload, "volume").is_number())
        co_return fail("error.invalid", {{"detail", "Ungültige Lautstärke"}});
    const NamedBot bot = CO_TRY(co_await require_info(ctx, bot_in(payload), InfoMode::Cached));
    // The page counts in percent, the server in shares: 150 becomes "1.50", and 250 is first cut
    // to 200 and becomes "2.00".
    const double share = std::clamp(*number(payload, "volume"), 0.0, 200.0) / 100;
    co_return co_await exec_and_show(
        ctx, {"clientedit", {{"clid", bot}, {"player_volume", fmt::format("{:.2f}", share)}}}, bot);
}

Task<Reply> get_settings(Ctx ctx, json payload)
{
    const NamedBot bot = CO_TRY(co_await require_info(ctx, bot_in(payload), InfoMode::Load));
    // What was known before serves when the server won't tell.
    Row playlist = ctx.tab->part<TabBots>().playlist_infos[bot.playlist];
    // An error or an empty answer leaves the remembered row in place. A bot without a playlist has
    // 0 here, and nothing is asked.
    if (bot.playlist > 0)
        if (Result<Row> now = co_await fetch_playlist_info(ctx, bot.playlist); now && !now->empty())
            playlist = std::move(*now);
    // Taken after the wait for the playlist, so it shows the tab's state at the time of the
    // answer.
    const Row client = player_view(*ctx.tab, bot);
    co_return json{{"botId", bot.reference},
                   {"name", bot.nickname},
                   {"channelCommander", flag(client, "client_is_channel_commander")},
                   {"prioritySpeaker", flag(client, "client_is_priority_speaker")},
                   {"notifySongChange", flag(client, "client_flag_notify_song_change")},
                   {"replayMode", std::clamp<std::int64_t>(leading_num(playlist, "playlist_replay_mode"), 0, 3)},
                   {"maxPlaylistSize", std::max<std::int64_t>(leading_num(playlist, "playlist_max_songs"), 0)},
                   {"deletePlayed", flag(playlist, "playlist_flag_delete_played")}};
}

Task<Reply> edit_settings(Ctx ctx, json payload)
{
    const NamedBot bot = CO_TRY(co_await require_info(ctx, bot_in(payload), InfoMode::Load));
    link::Parameters of_client = {{"clid", bot}};
    if (const std::string name = trimmed(text(payload, "name")); !name.empty())
        of_client.emplace_back("client_nickname", name);
    add_flag(of_client, payload, "channelCommander", "client_is_channel_commander");
    add_flag(of_client, payload, "prioritySpeaker", "client_is_priority_speaker");
    add_flag(of_client, payload, "notifySongChange", "client_flag_notify_song_change");
    // The id alone is one entry; more than one means that there is something to change. An error
    // here ends the call before the playlist is touched.
    if (of_client.size() > 1)
        CO_TRY(co_await exec(ctx, {"clientedit", of_client}));

    link::Parameters of_playlist = {{"playlist_id", bot.playlist}};
    for (const auto& [key, property] :
         {std::pair("replayMode", "playlist_replay_mode"), {"maxPlaylistSize", "playlist_max_songs"}})
        if (const auto value = integer(payload, key))
            of_playlist.emplace_back(property, *value);
    add_flag(of_playlist, payload, "deletePlayed", "playlist_flag_delete_played");
    if (of_playlist.size() > 1) {
        // Checked only when playlist settings are wanted, so that a bot without a playlist can
        // still get a new name or new flags.
        if (bot.playlist < 1)
            co_return fail("error.botPlaylistMissing");
        CO_TRY(co_await exec(ctx, {"playlistedit", of_playlist}));
        // The remembered row is from before the change, and get_settings would fall back on it if
        // the server didn't answer.
        ctx.tab->part<TabBots>().playlist_infos.erase(bot.playlist);
    }
    ctx.tab->log(ctx.app->t("event.botSaved"));
    co_return nullptr;
}

} // namespace

const Commands control_commands = {
    {"connection:get-bot-info",
     [](Ctx ctx, json payload) { return get_info(std::move(ctx), bot_in(payload), InfoMode::Cached); }},
    {"connection:load-bot-info",
     [](Ctx ctx, json payload) { return get_info(std::move(ctx), bot_in(payload), InfoMode::Load); }},
    {"bot:refresh", [](Ctx ctx, json payload) { return refreshed(std::move(ctx), bot_in(payload)); }},
    {"bot:create", create},
    {"bot:delete", remove},
    {"bot:rename", rename},
    {"bot:player-action", player_action},
    {"bot:seek", seek},
    {"bot:set-volume", set_volume},
    {"bot:get-settings", get_settings},
    {"bot:edit-settings", edit_settings},
};

} // namespace orvane_yorn::features::bots
