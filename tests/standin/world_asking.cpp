// The commands that only ask.
#include "standin/world_commands.hpp"

#include <fmt/format.h>

namespace orvane_yorn::standin {
namespace {

using std::to_string;

// In a reply a client's channel is "cid".
Row described(const Client& client)
{
    // Number and channel are fields of Client and not part of its row, so they are added for each
    // reply.
    return with(client.row, {{"clid", to_string(client.id)}, {"cid", to_string(client.channel)}});
}

// Rows come in order of channel number, not as the tree is shown. The tree follows from "cpid" and
// "channel_order" in each row.
Result<> list_channels(const Request& request)
{
    Rows rows;
    for (const auto& [id, channel] : request.world.channels)
        rows.push_back(channel.row);
    return list(request, "", rows);
}

Result<> list_clients(const Request& request)
{
    Rows rows;
    // A sender in channel 3 with a subscription to 5 gets the people of 3 and 5 only. Clients not
    // yet admitted stand in channel 0 and stay out of the list.
    for (const auto& [id, client] : request.world.clients)
        if (request.sender.sees(client.channel))
            rows.push_back(described(client));
    return list(request, "", rows);
}

// Uses "client_id" and "client_channel_id" where the other replies say "clid" and "cid".
Result<> who_am_i(const Request& request)
{
    const Row place = {{"client_id", to_string(request.sender.id)},
                       {"client_channel_id", to_string(request.sender.channel)}};
    return list(request, "", {with(request.sender.row, place)});
}

Result<> client_info(const Request& request)
{
    // Apart from the address these are fixed figures, laid over the client's row. The idle time is
    // the same as in connection_info, so the two answers agree.
    const Row more = {{"client_idle_time", "4200"},
                      {"client_totalconnections", "12"},
                      {"connection_client_ip", address_of(request.world.clients.at(request.number("clid")))},
                      {"client_month_bytes_uploaded", "20480"},
                      {"client_month_bytes_downloaded", "1048576"}};
    return list(request, "notifyclientinfo", {with(described(request.world.clients.at(request.number("clid"))), more)});
}

Result<> channel_info(const Request& request)
{
    const Channel& channel = request.world.channels.at(request.number("cid"));
    // The description is kept beside the row, so it has to be added here; channellist goes without
    // it.
    return list(request, "", {with(channel.row, {{"channel_description", channel.description}})});
}

// The answer has the form of a channel edit that carries just the description, though nothing was
// edited.
Result<> channel_description(const Request& request)
{
    const Row text = {{"cid", arg(request.row, "cid")},
                      {"channel_description", request.world.channels.at(request.number("cid")).description}};
    return list(request, "notifychanneledited", {with(text, {{"reasonid", "9"}})});
}

Result<> history(const Request& request)
{
    // A server that keeps no conversations answers as if it did not know the command.
    if (!request.world.keeps_conversations)
        return fail(verbatim("command not found", 256));
    const Rows& all = request.world.conversations[request.number("cid")];
    // Limited to what there is: asking for 50 of 3 messages gives 3, and a negative count gives 0.
    // Without this the iterator below could leave the list. No messages at all end as list's empty
    // result error.
    const auto count = std::clamp<std::int64_t>(request.number("message_count"), 0, std::ssize(all));
    return list(request, "notifyconversationhistory", Rows(all.end() - count, all.end()));
}

// Made-up figures that grow with the time.
Row traffic(std::string_view kind, std::int64_t seconds, int packets_a_second)
{
    constexpr int packet_bytes = 90;
    Row row;
    for (const char* way : {"sent", "received"}) {
        // With 20 packets a second, 60 seconds give 1200 packets and 108000 bytes, the same both
        // ways.
        row[fmt::format("connection_packets_{}_{}", way, kind)] = to_string(seconds * packets_a_second);
        row[fmt::format("connection_bytes_{}_{}", way, kind)] = to_string(seconds * packets_a_second * packet_bytes);
        // The rate never varies, so the last second and the last minute have the same bandwidth,
        // 1800 for 20 packets.
        for (const char* span : {"second", "minute"})
            row[fmt::format("connection_bandwidth_{}_last_{}_{}", way, span, kind)] =
                to_string(packets_a_second * packet_bytes);
        // This key has no kind in it, so it comes up again for each kind.
        row[fmt::format("connection_filetransfer_bandwidth_{}", way)] = "0";
    }
    return row;
}

Result<> connection_info(const Request& request)
{
    const Client& client = request.world.clients.at(request.number("clid"));
    // The clock is in milliseconds, "client_lastconnected" in seconds: a clock of 1090500 and a
    // connect at 1000 give 90 seconds.
    const std::int64_t seconds = request.world.clock_ms() / 1000 - num(client.row, "client_lastconnected");
    Row row = {{"clid", to_string(client.id)},
               {"connection_ping", fmt::format("{}.0000", 20 + client.id % 30)},
               {"connection_ping_deviation", "1.5000"},
               {"connection_connected_time", to_string(seconds * 1000)},
               {"connection_idle_time", "4200"},
               {"connection_client_ip", address_of(client)},
               {"connection_client_port", to_string(50000 + client.id % 10000)}};
    // The total rate has to stay the sum of the other three, 20 + 2 + 1, or the figures would
    // contradict each other.
    for (const auto& [kind, rate] : {std::pair{"speech", 20}, {"keepalive", 2}, {"control", 1}, {"total", 23}}) {
        // merge keeps what is already there, so keys shared by several kinds stay in the row once.
        row.merge(traffic(kind, seconds, rate));
        for (const char* way : {"server2client", "client2server"})
            row[fmt::format("connection_{}_packetloss_{}", way, kind)] = "0.0000";
    }
    return list(request, "notifyconnectioninfo", {row});
}

Result<> server_connection_info(const Request& request)
{
    // Based on the server's uptime alone; how many clients are connected makes no difference.
    const Row row = traffic("total", num(request.world.variables(), "virtualserver_uptime"), 100);
    return list(request, "notifyserverconnectioninfo",
                {with(row, {{"connection_ping", "24.0000"}, {"connection_packetloss_total", "0.0025"}})});
}

} // namespace

// The common end of the asking commands: nothing found is an error, not an empty reply, so a
// caller with no rows needs no case of its own.
Result<> list(const Request& request, std::string_view name, const Rows& rows)
{
    if (rows.empty())
        return fail(verbatim("database empty result set", 1281));
    request.answer(name, rows);
    return {};
}

// "serverinfo" and "servergetvariables" give the same row; the first as a plain reply, the second
// as a notification.
const std::vector<Known> asking_commands = {
    {"channellist", list_channels, {}, "b_virtualserver_channel_list"},
    {"clientlist", list_clients, {}, "b_virtualserver_client_list"},
    {"whoami", who_am_i},
    {"clientinfo", client_info, {"clid"}, "b_client_info_view"},
    {"channelinfo", channel_info, {"cid"}},
    {"channelgetdescription", channel_description, {"cid"}},
    {"conversationhistory", history},
    {"getconnectioninfo", connection_info, {"clid"}, "b_client_info_view"},
    {"serverrequestconnectioninfo", server_connection_info},
    {"serverinfo", [](const Request& it) { return list(it, "", {it.world.variables()}); }},
    {"servergetvariables", [](const Request& it) { return list(it, "notifyserverupdated", {it.world.variables()}); }},
};

} // namespace orvane_yorn::standin
