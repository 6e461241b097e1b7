#include "features/connections/actions.hpp"

#include "base/text.hpp"
#include "features/app.hpp"
#include "link/refusals.hpp"
#include "session/chat.hpp"
#include "session/own_state.hpp"
#include "session/people.hpp"
#include "session/reasons.hpp"

namespace orvane_yorn::features::connections {
namespace {

// The one command that a page call comes to, or why there is none.
using Plan = Result<link::Command>;
using Planner = Plan (*)(const Tab&, const json& payload);

// Sends that command and answers null or what went wrong.
Task<Reply> carry_out(Ctx ctx, json payload, Planner plan)
{
    CO_TRY(ctx.connected_tab());
    const link::Command command = CO_TRY(plan(*ctx.tab, payload));
    co_return co_await exec(ctx, command);
}

template <Planner plan> Task<Reply> action(Ctx ctx, json payload)
{
    return carry_out(std::move(ctx), std::move(payload), plan);
}

Result<std::string> valid_id(std::optional<std::int64_t> id, const Error& otherwise)
{
    if (id.value_or(0) < 1)
        return fail(otherwise);
    return std::to_string(*id);
}

Result<std::string> named_channel(const json& payload)
{
    return valid_id(channel_id(payload, "channelId"), {"error.invalid", {{"detail", "Ungültiger Channel"}}});
}

Result<std::string> named_client(const json& payload)
{
    return valid_id(client_id(payload, "clientId"), {"error.invalid", {{"detail", "Ungültige Client-ID"}}});
}

std::string name_of(const Tab& tab, const session::Person& person)
{
    const std::string& known = arg(tab.clients[person.client_id], "client_nickname");
    return !person.nickname.empty() ? person.nickname : !known.empty() ? known : std::to_string(person.client_id);
}

bool is_there_already(const Error& refusal)
{
    return refusal.id == 770;
}

// What is wrong with the channel, or with too many commands, is so for whoever would be next.
bool holds_for_all(const Error& refusal)
{
    return link::is_flooding(refusal) || (link::is_about_channel(refusal) && !is_there_already(refusal));
}

Plan plan_move_of(Result<std::string> client, const json& payload)
{
    Result<std::string> channel = named_channel(payload);
    if (!client || !channel)
        return fail(client ? channel.error() : client.error());
    link::Command command{"clientmove", {{"clid", *client}, {"cid", *channel}}};
    command.is_harmless = is_there_already;
    if (std::string hash = link::password_for(command.name, text(payload, "password")); !hash.empty())
        command.parameters.emplace_back("cpw", hash);
    return command;
}

Plan move_client(const Tab&, const json& payload)
{
    return plan_move_of(named_client(payload), payload);
}

Plan move_own_client(const Tab& tab, const json& payload)
{
    return plan_move_of(std::to_string(tab.own_client_id), payload);
}

Plan announce_recording(const Tab&, const json& payload)
{
    const std::optional<bool> recording = opt_boolean(payload, "recording");
    if (!recording)
        return invalid_value("recording");
    return link::Command{"clientupdate", {{"client_is_recording", *recording ? "1" : "0"}}};
}

Plan kick_client(const Tab&, const json& payload)
{
    std::string client = TRY(named_client(payload));
    const std::int64_t why = integer(payload, "reasonId").value_or(0);
    if (why != session::reason::channel_kick && why != session::reason::server_kick)
        return invalid_value("reasonId");
    link::Command command{"clientkick", {{"clid", client}, {"reasonid", std::to_string(why)}}};
    if (std::string reason = cut_chars(text(payload, "reason"), longest_reason); !reason.empty())
        command.parameters.emplace_back("reasonmsg", reason);
    return command;
}

Plan poke(const Tab&, const json& payload)
{
    std::string client = TRY(named_client(payload));
    return link::Command{"clientpoke", {{"clid", client}, {"msg", text(payload, "message")}}};
}

Plan set_own_nickname(const Tab&, const json& payload)
{
    const std::string nickname = trimmed(text(payload, "nickname"));
    if (nickname.empty())
        return fail("error.missing", {{"detail", "Nickname fehlt"}});
    return link::Command{"clientupdate", {{"client_nickname", nickname}}};
}

Plan delete_channel(const Tab&, const json& payload)
{
    std::string channel = TRY(named_channel(payload));
    return link::Command{"channeldelete", {{"cid", channel}, {"force", "1"}}};
}

Task<Reply> join_channel(Ctx ctx, json payload)
{
    Reply joined = co_await carry_out(ctx, payload, move_own_client);
    if (std::string password = text(payload, "password"); joined && !password.empty())
        ctx.tab->channel_password = std::move(password);
    co_return joined;
}

Task<Reply> rename_self(Ctx ctx, json payload)
{
    const Reply named = co_await carry_out(std::move(ctx), payload, set_own_nickname);
    if (!named)
        co_return fail(link::about_nickname(named.error(), trimmed(text(payload, "nickname"))));
    co_return named;
}

Task<Reply> set_recording(Ctx ctx, json payload)
{
    // There is one recording, and it takes in the voices of all servers, also of those that are entered later.
    session::Directory& directory = ctx.app->directory;
    const bool recording = opt_boolean(payload, "recording").value_or(directory.recording);
    if (std::exchange(directory.recording, recording) != recording)
        for (const TabRef& tab : directory.tabs)
            if (tab != ctx.tab && tab->connected())
                session::tell_server(*tab, announce_recording(*tab, payload)->parameters);
    return carry_out(std::move(ctx), std::move(payload), announce_recording);
}

struct Move {
    session::Person person;
    std::int64_t client;
    link::Command command;
};

struct LeftOut {
    void add(const Tab& tab, const session::Person& person, const Error& refusal)
    {
        names.push_back(name_of(tab, person));
        if (!first_refusal)
            first_refusal = refusal;
    }

    std::vector<std::string> names;
    std::optional<Error> first_refusal;
};

// Each row is whole: servers may look for what they have in common in any of them.
link::Command in_rows(std::span<const Move> moves)
{
    link::Command all = moves.front().command;
    for (const Move& move : moves.subspan(1)) {
        all.parameters.emplace_back("|", "");
        all.parameters.insert(all.parameters.end(), move.command.parameters.begin(), move.command.parameters.end());
        all.is_harmless = nullptr; // for one of them; the server may have stopped there
    }
    return all;
}

// Many commands in a row would be more than a server bears, so they go as one. Whom that hasn't moved is moved alone.
Task<> move_together(Ctx ctx, std::span<const Move> moves, std::string channel, LeftOut* left_out)
{
    const Result<Rows> all = co_await ctx.ask(in_rows(moves));
    if (all)
        co_return;
    const bool is_final = moves.size() == 1 || holds_for_all(all.error());
    for (const Move& move : moves) {
        if (arg(ctx.tab->clients[move.client], "cid") == channel)
            continue;
        const Result<Rows> moved = is_final ? all : co_await ctx.ask(move.command);
        if (!moved)
            left_out->add(*ctx.tab, move.person, moved.error());
    }
}

Task<Reply> move_clients(Ctx ctx, json payload)
{
    constexpr std::size_t most_rows = 100;
    const std::vector<session::Person> people = session::people_in(payload);
    if (people.empty())
        co_return invalid_value("clientIds");
    CO_TRY(ctx.connected_tab());
    const std::string channel = CO_TRY(named_channel(payload));
    LeftOut left_out;
    std::vector<Move> moves;
    for (const session::Person& person : people) {
        const Result<std::int64_t> client = session::client_now(*ctx.tab, person);
        payload["clientId"] = client.value_or(0);
        const Plan command = client ? move_client(*ctx.tab, payload) : fail(client.error());
        if (!command)
            left_out.add(*ctx.tab, person, command.error());
        else if (arg(ctx.tab->clients[*client], "cid") != channel)
            moves.push_back({person, *client, *command});
    }
    for (std::span<const Move> rest = moves; !rest.empty(); rest = rest.subspan(std::min(rest.size(), most_rows)))
        co_await move_together(ctx, rest.first(std::min(rest.size(), most_rows)), channel, &left_out);
    if (left_out.names.empty())
        co_return nullptr;
    if (left_out.names.size() == people.size())
        co_return fail(*left_out.first_refusal);
    co_return fail("error.notMoved", {{"names", join(left_out.names, ", ")}});
}

// Servers without a conversation for each channel hand a message to the one in which its sender is, whichever it names.
Result<std::string> channel_to_write_to(const Tab& tab, const json& payload)
{
    std::string channel = TRY(named_channel(payload));
    if (!tab.keeps_conversations && tab.own_channel_id > 0 && channel != std::to_string(tab.own_channel_id))
        return fail("error.notInChannel");
    return channel;
}

Task<Reply> send_message(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    const std::string chat = text(payload, "channelId"), message = text(payload, "text");
    session::TargetMode mode = session::to_server;
    std::string target = "0";
    if (chat.starts_with("pm-")) {
        mode = session::to_client;
        target = std::to_string(CO_TRY(co_await session::find_chat_partner(ctx.tab, chat)));
    } else if (chat != session::server_chat) {
        mode = session::to_channel;
        target = CO_TRY(channel_to_write_to(*ctx.tab, payload));
    }
    if (message.empty())
        co_return invalid_value("text");
    co_return co_await exec(
        ctx, {"sendtextmessage", {{"targetmode", std::to_string(mode)}, {"target", target}, {"msg", message}}});
}

} // namespace

const Commands action_commands = {
    {"connection:join-channel", join_channel},   {"connection:move-client", action<move_client>},
    {"connection:move-clients", move_clients},   {"connection:kick-client", action<kick_client>},
    {"connection:poke", action<poke>},           {"connection:set-own-nickname", rename_self},
    {"connection:set-recording", set_recording}, {"connection:delete-channel", action<delete_channel>},
    {"chat:send-message", send_message},
};

} // namespace orvane_yorn::features::connections
