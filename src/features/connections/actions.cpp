#include "features/connections/actions.hpp"

#include "base/either.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "link/refusals.hpp"
#include "runtime/wait.hpp"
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

Result<std::int64_t> valid_id(std::optional<std::int64_t> id, const Error& otherwise)
{
    if (id.value_or(0) < 1)
        return fail(otherwise);
    return *id;
}

Result<std::int64_t> named_channel(const json& payload)
{
    return valid_id(channel_id(payload, "channelId"), {"error.invalid", {{"detail", "Ungültiger Channel"}}});
}

Result<session::Person> named_client(const Tab& tab, const json& payload)
{
    TRY(valid_id(client_id(payload, "clientId"), {"error.invalid", {{"detail", "Ungültige Client-ID"}}}));
    return session::person_in(tab, payload);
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

Plan plan_move_of(const session::Person& person, const json& payload)
{
    link::Command command{"clientmove", {{"clid", person}, {"cid", TRY(named_channel(payload))}}};
    command.is_harmless = is_there_already;
    if (std::string hash = link::password_for(command.name, text(payload, "password")); !hash.empty())
        command.parameters.emplace_back("cpw", hash);
    return command;
}

Plan move_client(const Tab& tab, const json& payload)
{
    return plan_move_of(TRY(named_client(tab, payload)), payload);
}

Plan move_own_client(const Tab& tab, const json& payload)
{
    return plan_move_of({.client_id = tab.own_client_id}, payload);
}

Plan announce_recording(const Tab&, const json& payload)
{
    const std::optional<bool> recording = opt_boolean(payload, "recording");
    if (!recording)
        return invalid_value("recording");
    return link::Command{"clientupdate", {{"client_is_recording", *recording ? "1" : "0"}}};
}

Plan kick_client(const Tab& tab, const json& payload)
{
    const session::Person client = TRY(named_client(tab, payload));
    const std::int64_t why = integer(payload, "reasonId").value_or(0);
    if (why != session::reason::channel_kick && why != session::reason::server_kick)
        return invalid_value("reasonId");
    link::Command command{"clientkick", {{"clid", client}, {"reasonid", why}}};
    if (std::string reason = cut_chars(text(payload, "reason"), longest_reason); !reason.empty())
        command.parameters.emplace_back("reasonmsg", reason);
    return command;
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
    return link::Command{"channeldelete", {{"cid", TRY(named_channel(payload))}, {"force", "1"}}};
}

// While the server's word on them is still to come, the newest wish decides where somebody is.
struct Moves {
    struct Wishes {
        std::uint64_t newest = 0;
        int open = 0;
    };
    std::map<std::int64_t, Wishes> by_client;
};

// An older wish that waits for its turn isn't sent any more. So one that leads to where they still are may matter.
Task<Reply> send_there(Ctx ctx, link::Command move, session::Person whom, std::int64_t channel)
{
    auto& [newest, open] = ctx.tab->part<Moves>().by_client[whom.client_id];
    const Row& client = ctx.tab->clients[session::client_now(*ctx.tab, whom).value_or(0)];
    if (open == 0 && num(client, "cid") == channel)
        co_return nullptr;
    move.is_wanted = [&newest, mine = ++newest, also = move.is_wanted] { return newest == mine && (!also || also()); };
    ++open;
    Reply moved = co_await exec(ctx, move);
    --open;
    co_return moved;
}

// The channel to which the user has gone, while the server's word on it is still to come.
struct OnTheWay {
    std::int64_t to = 0;
    std::vector<Later<bool>::Giver> texts; // those for that channel wait until the user is there, or isn't let in
};

Task<Reply> join_channel(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    link::Command move = CO_TRY(move_own_client(*ctx.tab, payload));
    auto& [way, texts] = ctx.tab->part<OnTheWay>();
    const std::int64_t channel = *named_channel(payload);
    move.is_wanted = [&way, channel] { return (way = channel) > 0; };
    Reply joined = co_await send_there(ctx, move, {.client_id = ctx.tab->own_client_id}, channel);
    if (way == channel) // else they have gone on meanwhile
        way = 0;
    for (const auto& go_on : std::exchange(texts, {}))
        go_on(true);
    if (std::string password = text(payload, "password"); ctx.tab->own_channel_id == channel && !password.empty())
        ctx.tab->channel_password = std::move(password);
    co_return joined;
}

Task<Reply> move(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    if (client_id(payload, "clientId") == ctx.tab->own_client_id)
        co_return co_await join_channel(std::move(ctx), std::move(payload));
    const link::Command command = CO_TRY(move_client(*ctx.tab, payload));
    co_return co_await send_there(ctx, command, session::person_in(*ctx.tab, payload), *named_channel(payload));
}

// Out of the server wherever they are, but out of no other channel than the one in which the user saw them: they may go
// on while the command waits.
Task<Reply> kick(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    link::Command command = CO_TRY(kick_client(*ctx.tab, payload));
    const session::Person person = session::person_in(*ctx.tab, payload);
    if (integer(payload, "reasonId") == session::reason::server_kick)
        co_return co_await session::reach(ctx.tab, person, [&](session::Person whom) {
            command.parameters.front() = {"clid", whom};
            return exec(ctx, command);
        });
    auto is_there = std::make_shared<bool>(true);
    command.is_wanted = [tab = ctx.tab.get(), person, seen_in = channel_id(payload, "channelId"), is_there] {
        const Result<std::int64_t> now = session::client_now(*tab, person);
        return *is_there = !seen_in || !now || num(tab->clients[*now], "cid") == *seen_in;
    };
    CO_TRY(co_await exec(ctx, command));
    co_return *is_there ? Reply(nullptr) : fail("error.personGone", {{"name", person.nickname}});
}

Task<Reply> poke(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    const session::Person person = CO_TRY(named_client(*ctx.tab, payload));
    co_return co_await session::reach(ctx.tab, person, [&](session::Person whom) {
        return exec(ctx, {"clientpoke", {{"clid", whom}, {"msg", text(payload, "message")}}});
    });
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

// Those who haven't been moved.
struct LeftOut {
    void add(const session::Person& person, const Error& refusal)
    {
        names.push_back(person.nickname.empty() ? std::to_string(person.client_id) : person.nickname);
        if (!first_refusal)
            first_refusal = refusal;
    }

    std::vector<std::string> names;
    std::optional<Error> first_refusal;
};

// Each row is whole: servers may look for what they have in common in any of them.
Plan plan_move_together(std::span<const session::Person> people, const json& payload)
{
    link::Command all = TRY(plan_move_of(people.front(), payload));
    for (const session::Person& person : people.subspan(1)) {
        const link::Command next = TRY(plan_move_of(person, payload));
        all.parameters.emplace_back("|", "");
        all.parameters.insert(all.parameters.end(), next.parameters.begin(), next.parameters.end());
        all.is_harmless = nullptr; // for one of them; the server may have stopped there
    }
    return all;
}

// Many commands in a row would be more than a server bears, so they go as one. Whom that hasn't moved is moved alone.
Task<> move_together(Ctx ctx, std::vector<session::Person> people, json payload, LeftOut* left_out)
{
    const std::int64_t channel = *named_channel(payload);
    auto& wishes = ctx.tab->part<Moves>().by_client;
    std::map<std::int64_t, std::uint64_t> own_wish;
    for (const session::Person& person : people)
        own_wish[person.client_id] = wishes[person.client_id].newest;
    auto need_no_move = [&](const session::Person& person) {
        const Result<std::int64_t> now = session::client_now(*ctx.tab, person);
        const bool is_gone = !now || *now <= 0;
        if (is_gone)
            left_out->add(person, now ? Error{"error.clientGone"} : now.error());
        const auto& [newest, open] = wishes[person.client_id];
        const bool is_there = !is_gone && open == 1 && num(ctx.tab->clients[*now], "cid") == channel;
        return is_gone || is_there || newest != own_wish[person.client_id];
    };
    Result<Rows> all;
    do { // again when somebody has left, for whose sake the others would stay
        std::erase_if(people, need_no_move);
        if (people.empty())
            co_return;
        all = co_await ctx.ask(*plan_move_together(people, payload));
    } while (!all && session::has_left(all.error()));
    if (all)
        co_return;
    const bool is_final = people.size() == 1 || holds_for_all(all.error());
    for (const session::Person& person : people) {
        if (need_no_move(person))
            continue;
        const Result<Rows> moved = is_final ? all : co_await ctx.ask(*plan_move_of(person, payload));
        if (!moved)
            left_out->add(person, moved.error());
    }
}

Task<Reply> move_clients(Ctx ctx, json payload)
{
    constexpr std::size_t most_rows = 100;
    CO_TRY(ctx.connected_tab());
    const std::vector<session::Person> people = session::people_in(*ctx.tab, payload);
    if (people.empty())
        co_return invalid_value("clientIds");
    CO_TRY(named_channel(payload));
    auto& wishes = ctx.tab->part<Moves>().by_client;
    for (const session::Person& person : people)
        ++wishes[person.client_id].newest, ++wishes[person.client_id].open;
    LeftOut left_out;
    for (std::span<const session::Person> rest = people; !rest.empty();) {
        const auto next = rest.first(std::min(rest.size(), most_rows));
        rest = rest.subspan(next.size());
        co_await move_together(ctx, {next.begin(), next.end()}, payload, &left_out);
    }
    for (const session::Person& person : people)
        --wishes[person.client_id].open;
    if (left_out.names.empty())
        co_return nullptr;
    if (left_out.names.size() == people.size())
        co_return fail(*left_out.first_refusal);
    co_return fail("error.notMoved", {{"names", join(left_out.names, ", ")}});
}

Task<Reply> write(Ctx ctx, session::TargetMode mode, link::Parameter target, std::string message)
{
    return exec(ctx, {"sendtextmessage", {{"targetmode", int(mode)}, std::move(target), {"msg", message}}});
}

// Servers without a conversation for each channel hand a message to the one in which its sender is, whichever it names.
bool reaches(Tab& tab, std::int64_t channel)
{
    if (tab.keeps_conversations || tab.own_channel_id <= 0)
        return true;
    const std::int64_t next = tab.part<OnTheWay>().to;
    return tab.own_channel_id == channel && (next == 0 || next == channel);
}

Task<Reply> write_to_channel(Ctx ctx, std::int64_t channel, std::string message)
{
    if (OnTheWay& way = ctx.tab->part<OnTheWay>(); way.to == channel) {
        Later<bool> answered;
        way.texts.push_back(answered.giver());
        co_await answered;
    }
    // The user may be moved while the message waits for its turn.
    auto is_sent = std::make_shared<bool>();
    link::Command command{"sendtextmessage",
                          {{"targetmode", int(session::to_channel)}, {"target", channel}, {"msg", message}}};
    command.is_wanted = [tab = ctx.tab.get(), channel, is_sent] { return *is_sent = reaches(*tab, channel); };
    session::expect_back(*ctx.tab, channel, message);
    const Reply written = co_await exec(ctx, command);
    if (*is_sent && (written || written.error().id <= 0))
        co_return written;
    session::expect_no_more(*ctx.tab, channel, message);
    co_return written ? fail("error.notInChannel") : written;
}

// Messages to people out of view take turns: each is asked for, and may have to be asked for again.
struct Letters {
    Gate gate;
};

Task<Reply> write_to_person(Ctx ctx, std::string chat, std::string message)
{
    chat = session::normalize_chat_channel(*ctx.tab, chat); // a number may be another's after the wait
    std::optional<Gate::Pass> turn;
    if (!session::chat_partner(*ctx.tab, chat))
        turn.emplace(co_await ctx.tab->part<Letters>().gate.enter());
    for (int rounds = 0; rounds < 5; ++rounds) {
        const session::Person partner = CO_TRY(co_await session::find_chat_partner(ctx.tab, chat));
        const Reply written = co_await write(ctx, session::to_client, {"target", partner}, message);
        // While the message waited they have gone out of sight, or been there for too long to be surely the same.
        if (written || !session::has_left(written.error()))
            co_return written;
    }
    co_return fail("error.partnerOutOfView");
}

Task<Reply> write_to(Ctx ctx, std::string chat, json payload, std::string message)
{
    if (chat.starts_with("pm-"))
        co_return co_await write_to_person(ctx, chat, message);
    if (chat == session::server_chat)
        co_return co_await write(ctx, session::to_server, {"target", 0}, message);
    co_return co_await write_to_channel(ctx, CO_TRY(named_channel(payload)), message);
}

Task<Reply> send_message(Ctx ctx, json payload)
{
    CO_TRY(ctx.connected_tab());
    const std::string chat = text(payload, "channelId"), message = text(payload, "text");
    if (message.empty())
        co_return invalid_value("text");
    const std::ptrdiff_t before = session::times_said(*ctx.tab, chat, message);
    const Reply written = co_await write_to(ctx, chat, payload, message);
    // Only its answer is lost.
    if (!written && written.error().id <= 0 && session::times_said(*ctx.tab, chat, message) > before)
        co_return nullptr;
    co_return written;
}

void choose_partner(const Ctx& ctx, const json& payload)
{
    if (ctx.tab)
        session::choose_partner(*ctx.tab, text(payload, "channelId"), client_id(payload, "clientId").value_or(0));
}

} // namespace

const Commands action_commands = {
    {"connection:join-channel", join_channel},
    {"connection:move-client", move},
    {"connection:move-clients", move_clients},
    {"connection:kick-client", kick},
    {"connection:poke", poke},
    {"connection:set-own-nickname", rename_self},
    {"connection:set-recording", set_recording},
    {"connection:delete-channel", action<delete_channel>},
    {"chat:send-message", send_message},
    {"chat:choose-partner", choose_partner},
};

} // namespace orvane_yorn::features::connections
