#include "features/connections/actions.hpp"

#include "base/text.hpp"
#include "features/app.hpp"
#include "features/exec.hpp"
#include "session/chat.hpp"
#include "session/reasons.hpp"

namespace orvane_yorn::features::connections {
namespace {

Result<std::string> valid_id(std::optional<std::int64_t> id, const char* otherwise)
{
    if (id.value_or(0) < 1)
        return fail(otherwise);
    return std::to_string(*id);
}

Result<std::string> named_channel(const json& payload)
{
    return valid_id(channel_id(payload, "channelId"), "Ungültiger Channel");
}

Result<std::string> named_client(const json& payload)
{
    return valid_id(client_id(payload, "clientId"), "Ungültige Client-ID");
}

Plan plan_move_of(Result<std::string> client, const json& payload)
{
    Result<std::string> channel = named_channel(payload);
    if (!client || !channel)
        return fail(client ? channel.error() : client.error());
    link::Command command{"clientmove", {{"clid", *client}, {"cid", *channel}}};
    if (std::string hash = link::password_for(command.name, text(payload, "password")); !hash.empty())
        command.parameters.emplace_back("cpw", hash);
    return command;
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

} // namespace

Task<Reply> carry_out(Ctx ctx, json payload, Planner plan)
{
    if (!ctx.connected_tab())
        co_return not_connected();
    const Plan command = plan(*ctx.tab, payload);
    if (!command)
        co_return fail(command.error());
    co_return co_await exec(ctx, *command);
}

Task<Reply> join_channel(Ctx ctx, json payload)
{
    Reply joined = co_await carry_out(ctx, payload, move_own_client);
    if (std::string password = text(payload, "password"); joined && !password.empty())
        ctx.tab->channel_password = std::move(password);
    co_return joined;
}

Plan move_client(const Tab&, const json& payload)
{
    return plan_move_of(named_client(payload), payload);
}

Plan kick_client(const Tab&, const json& payload)
{
    Result<std::string> client = named_client(payload);
    if (!client)
        return fail(client.error());
    const std::int64_t why = integer(payload, "reasonId").value_or(0);
    if (why != session::reason::channel_kick && why != session::reason::server_kick)
        return invalid_value("reasonId");
    link::Command command{"clientkick", {{"clid", *client}, {"reasonid", std::to_string(why)}}};
    if (std::string reason = cut_chars(text(payload, "reason"), longest_reason); !reason.empty())
        command.parameters.emplace_back("reasonmsg", reason);
    return command;
}

Plan poke(const Tab&, const json& payload)
{
    Result<std::string> client = named_client(payload);
    if (!client)
        return fail(client.error());
    return link::Command{"clientpoke", {{"clid", *client}, {"msg", text(payload, "message")}}};
}

Plan set_own_nickname(const Tab&, const json& payload)
{
    const std::string nickname = trimmed(text(payload, "nickname"));
    if (nickname.empty())
        return fail("Nickname fehlt");
    return link::Command{"clientupdate", {{"client_nickname", nickname}}};
}

Task<Reply> set_recording(Ctx ctx, json payload)
{
    // There is one recording, and it takes in the voices of all servers, also of those that are entered later.
    session::Directory& directory = ctx.app->directory;
    const bool recording = opt_boolean(payload, "recording").value_or(directory.recording);
    if (std::exchange(directory.recording, recording) != recording)
        for (const TabRef& tab : directory.tabs)
            if (tab != ctx.tab && tab->connected())
                tab->ask(*announce_recording(*tab, payload));
    return carry_out(std::move(ctx), std::move(payload), announce_recording);
}

Plan delete_channel(const Tab&, const json& payload)
{
    Result<std::string> channel = named_channel(payload);
    if (!channel)
        return fail(channel.error());
    return link::Command{"channeldelete", {{"cid", *channel}, {"force", "1"}}};
}

Plan send_message(const Tab& tab, const json& payload)
{
    const std::string chat = text(payload, "channelId"), message = text(payload, "text");
    auto send_to = [&](session::TargetMode mode, const Result<std::string>& target) -> Plan {
        if (!target)
            return fail(target.error());
        if (message.empty())
            return invalid_value("text");
        return link::Command{"sendtextmessage",
                             {{"targetmode", std::to_string(mode)}, {"target", *target}, {"msg", message}}};
    };
    if (chat == session::server_chat)
        return send_to(session::to_server, std::string("0"));
    if (chat.starts_with("pm-"))
        return send_to(session::to_client,
                       valid_id(session::chat_partner(tab, chat), "Gesprächspartner ist nicht verbunden"));
    return send_to(session::to_channel, named_channel(payload));
}

Task<Reply> move_clients(Ctx ctx, json payload)
{
    const json clients = member(payload, "clientIds");
    if (!clients.is_array() || clients.empty())
        co_return invalid_value("clientIds");
    for (const json& client : clients) {
        payload["clientId"] = client;
        if (Reply moved = co_await carry_out(ctx, payload, move_client); !moved)
            co_return moved;
    }
    co_return nullptr;
}

} // namespace orvane_yorn::features::connections
