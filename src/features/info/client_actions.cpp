/*
 * Answers requests that change the user's own status, another client or the channel subscriptions.
 * A typical handler turns the payload into one command and hands it to exec, and touches the local
 * copy only once the reply is good. Going away works the other way round: change_away alters the
 * tabs first, and the servers are told afterwards. The table at the end binds the request names to
 * the handlers.
 */
#include "base/text.hpp"
#include "features/app.hpp"
#include "features/info/commands.hpp"
#include "features/info/model/values.hpp"
#include "features/info/state.hpp"
#include "session/audio.hpp"
#include "session/chat.hpp"
#include "session/event_log.hpp"
#include "session/own_state.hpp"
#include "session/people.hpp"
#include "session/subscriptions.hpp"

namespace orvane_yorn::features::info {
namespace {

// A missing or unreadable number becomes 0 and goes into the command as such; it doesn't stop the
// request.
std::int64_t id_of(const json& payload, std::string_view name)
{
    return integer(payload, name).value_or(0);
}

void change_away(Tab& tab, bool away, const std::string& message)
{
    // The old value decides about the sound below: setting away again with another message changes
    // the text without a sound.
    const bool was_away = std::exchange(tab.away, away);
    // Going away with an empty message keeps the text from last time, so "Lunch" stays "Lunch".
    // Coming back always overwrites it, and set_away passes "" then, which clears it.
    if (!away || !message.empty())
        tab.away_message = message;
    if (tab.connected()) {
        if (was_away != away)
            tab.queue_sound(away ? "away_activated" : "away_deactivated");
        if (Row* own = tab.clients.find(tab.own_client_id)) {
            (*own)["client_away"] = model::flag01(away);
            (*own)["client_away_message"] = tab.away_message;
        }
        // Both calls come after the own row has been written, so that what they read there is the
        // new state.
        tab.snapshot();
        broadcast_user_if_selected(tab, tab.own_client_id);
    }
}

// It holds here whatever the servers say, and before any of them has answered.
Task<Reply> set_away(Ctx ctx, json payload)
{
    session::Directory& directory = ctx.app->directory;
    const bool away = boolean(payload, "away"), all = boolean(payload, "all");
    // This is a copy of the directory's list, so the loops below aren't disturbed when tabs come
    // or go while the answers are awaited. Without "all" it holds the one tab of the request, or
    // nothing.
    std::vector<TabRef> tabs = all ? directory.tabs : std::vector<TabRef>(ctx.tab ? 1 : 0, ctx.tab);
    // Only the lack of a tab is an error. A tab that isn't connected still gets its away flag and
    // message.
    if (tabs.empty())
        co_return not_connected();
    for (const TabRef& tab : tabs)
        change_away(*tab, away, away ? text(payload, "message") : "");
    directory.emit_connection_list();
    session::audio_changed(directory);
    if (const TabRef speaking = directory.find(directory.transmit); away && speaking)
        tabs.front()->log(tabs.front()->t("log.stillHeard", {{"server", directory.title_of(*speaking)}}),
                          session::Level::Warn);

    // All requests are started before the first is awaited, so a slow server doesn't hold up the
    // others. What they answer has no influence on the reply.
    std::vector<Later<bool>> answers;
    for (const TabRef& tab : tabs)
        if (tab->connected())
            answers.push_back(ctx.app->tasks.start(session::tell_away(tab)));
    for (Later<bool>& answer : answers)
        co_await answer;
    co_return nullptr;
}

Task<Reply> set_client_talker(Ctx ctx, json payload)
{
    // This has to come first, since *ctx.tab is used below without another check.
    CO_TRY(ctx.connected_tab());
    co_return co_await exec(
        ctx,
        {"clientedit",
         {{"clid", session::person_in(*ctx.tab, payload)}, {"client_is_talker", boolean(payload, "enabled")}}});
}

Task<Reply> request_talk_power(Ctx ctx, json payload)
{
    // A payload without "enabled" counts as a request, not as a withdrawal.
    const bool wanted = boolean(payload, "enabled", true);
    link::Command command{"clientupdate", {{"client_talk_request", wanted}}};
    // The message goes along with a request only, and one of mere blanks is left out.
    if (std::string message = trimmed(text(payload, "message")); wanted && !message.empty())
        command.parameters.emplace_back("client_talk_request_msg", message);
    return exec(ctx, command);
}

Task<Reply> set_own_channel_commander(Ctx ctx, json payload)
{
    const bool enabled = boolean(payload, "enabled");
    Reply reply = co_await exec(ctx, {"clientupdate", {{"client_is_channel_commander", enabled}}});
    // The flag follows the server's consent, so a refused command leaves it as it was.
    if (reply && ctx.tab)
        ctx.tab->part<session::Commander>().is_on = enabled;
    co_return reply;
}

Task<Reply> edit_client_description(Ctx ctx, json payload)
{
    const std::string description = text(payload, "description");
    CO_TRY(ctx.connected_tab());
    const session::Person person = session::person_in(*ctx.tab, payload);
    const Reply reply = co_await exec(ctx, {"clientedit", {{"clid", person}, {"client_description", description}}},
                                      ctx.app->t("event.descriptionSaved", {{"id", person.client_id}}));
    // The tables may have changed during the wait, so the person's client id is asked for again
    // instead of using the one from before. If the command failed or the person isn't found, no
    // row is touched.
    const Result<std::int64_t> now = session::client_now(*ctx.tab, person);
    if (Row* client = reply && now ? ctx.tab->clients.find(*now) : nullptr) {
        (*client)["client_description"] = description;
        broadcast_user_if_selected(*ctx.tab, *now);
    }
    co_return reply;
}

Task<Reply> set_client_channel_group(Ctx ctx, json payload)
{
    const std::int64_t channel = CO_TRY(connected_channel(ctx, payload));
    const link::Parameters parameters = {
        {"cldbid", id_of(payload, "clientDatabaseId")}, {"cgid", id_of(payload, "channelGroupId")}, {"cid", channel}};
    co_return co_await exec(ctx, {"setclientchannelgroup", parameters}, ctx.app->t("event.channelGroupSet"));
}

Task<Reply> send_private_chat_status(Ctx ctx, json payload)
{
    // Without a connected tab or a chat partner nothing is sent, and the reply is still a success.
    const auto partner =
        ctx.connected_tab() ? session::chat_partner(*ctx.tab, text(payload, "channelId")) : std::nullopt;
    if (!partner)
        co_return nullptr;
    // Any status other than "composing", a missing one included, reports the chat as closed.
    const char* name = text(payload, "status") == "composing" ? "clientchatcomposing" : "clientchatclosed";
    co_return co_await exec(ctx, {name, {{"clid", *partner}}});
}

Task<Reply> subscribe_channel(Ctx ctx, json payload)
{
    const std::int64_t channel = CO_TRY(connected_channel(ctx, payload));
    const bool wanted = boolean(payload, "subscribe");
    co_return co_await exec(ctx, {wanted ? "channelsubscribe" : "channelunsubscribe", {{"cid", channel}}},
                            ctx.app->t(wanted ? "event.channelSubscribed" : "event.channelUnsubscribed",
                                       {{"id", session::channel_name(*ctx.tab, channel)}}));
}

Task<Reply> subscribe_all(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    const bool wanted = boolean(payload, "subscribe");
    // A failure returns from here, so the log line below appears only after success.
    CO_TRY(co_await session::subscribe_to_all(*ctx.tab, wanted));
    ctx.tab->log(ctx.app->t(wanted ? "event.allSubscribed" : "event.allUnsubscribed"));
    co_return nullptr;
}

} // namespace

const Commands client_commands = {
    {"connection:set-away", set_away},
    {"connection:set-client-talker", set_client_talker},
    {"connection:request-talk-power", request_talk_power},
    {"connection:set-own-channel-commander", set_own_channel_commander},
    {"connection:edit-client-description", edit_client_description},
    {"connection:set-client-channel-group", set_client_channel_group},
    {"connection:send-private-chat-status", send_private_chat_status},
    {"connection:subscribe-channel", subscribe_channel},
    {"connection:subscribe-all-channels", subscribe_all},
};

} // namespace orvane_yorn::features::info
