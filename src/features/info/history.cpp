#include "features/info/model/history.hpp"
#include "base/system.hpp"
#include "features/app.hpp"
#include "features/info/commands.hpp"
#include "runtime/wait.hpp"
#include "session/chat.hpp"
#include "session/node_ids.hpp"

namespace orvane_yorn::features::info {
namespace {

constexpr std::size_t asked_messages = 80;

// Of two calls for one message, the second has to see that it is gone.
struct Deletions : Gate {};

// As far as it is known; the server's own word on the time comes with a chat's history only.
struct ServerClock {
    std::int64_t ahead_ms = 0;
};

std::vector<model::HistoryEntry> entries_of(Tab& tab, const Rows& rows, std::int64_t fallback, std::string_view chat)
{
    return model::history_entries(rows, fallback, tab.chat_messages, chat,
                                  arg(tab.clients[tab.own_client_id], "client_unique_identifier"),
                                  tab.part<ServerClock>().ahead_ms);
}

// Once for each connection, unless no answer came.
Task<> load_history(TabRef tab, std::string chat)
{
    const std::optional<std::int64_t> channel = chat == session::server_chat ? 0 : session::tree_channel(chat);
    if (!channel || !tab->connected() || !tab->history_fetched.insert(chat).second)
        co_return;
    tab->history_awaited.insert(chat);
    const Result<Rows> rows = co_await session::fetch_history(tab, *channel, asked_messages);
    if (rows && !tab->reads_in_own_channel && !std::exchange(tab->keeps_conversations, true))
        tab->snapshot();
    if (tab->history_awaited.erase(chat) == 0)
        co_return;
    if (rows && !rows->empty())
        model::merge_history(tab->chat_messages, chat, entries_of(*tab, *rows, now_ms(), chat), tab->id);
    else if (!rows && rows.error().id == 0)
        tab->history_fetched.erase(chat);
}

auto find_message(Tab& tab, std::string_view chat, std::int64_t timestamp)
{
    return std::ranges::find_if(tab.chat_messages, [&](const json& message) {
        return model::timestamp_of(message) == timestamp && text(message, "channelId") == chat;
    });
}

// The server deletes the newest message up to the time that it is given, so with a time that none has it takes another
// one. A message that came live carries this computer's clock, and any may be deleted already: nobody is told of that.
Task<Result<std::int64_t>> servers_timestamp(TabRef tab, std::string chat, std::int64_t timestamp)
{
    const std::size_t newer = tab->chat_messages.size();
    const Rows rows =
        CO_TRY(co_await session::fetch_history(tab, *session::tree_channel(chat), asked_messages + newer));
    const std::size_t place = find_message(*tab, chat, timestamp) - tab->chat_messages.begin();
    for (const model::HistoryEntry& entry : entries_of(*tab, rows, 0, chat))
        if (place < tab->chat_messages.size() ? entry.known_as == place : entry.timestamp == timestamp)
            co_return entry.timestamp;
    co_return fail("error.messageMissing");
}

Task<Reply> get_messages(Ctx ctx, json payload)
{
    json messages = json::array();
    if (!ctx.tab)
        co_return messages;
    const std::string asked = id_text(payload, "channelId"), chat = session::normalize_chat_channel(*ctx.tab, asked);
    co_await load_history(ctx.tab, chat);
    for (json& message : ctx.tab->chat_messages) {
        if (const std::string filed = text(message, "channelId"); filed == asked || filed == chat) {
            message["channelId"] = chat;
            messages.push_back(message);
        }
    }
    co_return messages;
}

// What others have said on all servers since that time, for a page that wasn't there to hear it.
Reply get_missed(const Ctx& ctx, const json& payload)
{
    const std::int64_t since = integer(payload, "since").value_or(0);
    json messages = json::array(), pokes = json::array();
    for (const TabRef& tab : ctx.app->directory.tabs) {
        for (const json& message : tab->chat_messages)
            if (model::timestamp_of(message) > since && !model::came_from_history(message) && !boolean(message, "own"))
                messages.push_back(message);
        for (const json& poke : tab->pokes)
            if (model::timestamp_of(poke) > since)
                pokes.push_back(poke);
    }
    return json{{"messages", std::move(messages)}, {"pokes", std::move(pokes)}};
}

Task<Reply> delete_channel_message(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    const std::string chat = text(payload, "channelId"), name = "conversationmessagedelete";
    const std::optional<std::int64_t> channel = session::tree_channel(chat);
    const std::int64_t timestamp = integer(payload, "timestamp").value_or(-1);
    if (!channel || timestamp < 0)
        co_return fail("error.invalid", {{"detail", "Ungültige Kanalnachricht"}});
    const Gate::Pass pass = co_await ctx.tab->part<Deletions>().enter();
    const std::int64_t end = CO_TRY(co_await servers_timestamp(ctx.tab, chat, timestamp));
    const link::Parameters range = {{"cid", *channel},
                                    {"cpw", link::password_for(name, text(payload, "password"))},
                                    {"timestamp_begin", "0"},
                                    {"timestamp_end", end},
                                    {"limit", "1"}};
    if (Reply deleted = co_await exec(ctx, {name, range}); !deleted)
        co_return deleted;
    if (auto stored = find_message(*ctx.tab, chat, timestamp); stored != ctx.tab->chat_messages.end())
        ctx.tab->chat_messages.erase(stored);
    ctx.tab->history_fetched.insert(chat);
    co_return nullptr;
}

} // namespace

const Commands history_commands = {
    {"chat:get-messages", get_messages},
    {"chat:get-missed", get_missed},
    {"chat:delete-channel-message", delete_channel_message},
};

} // namespace orvane_yorn::features::info
