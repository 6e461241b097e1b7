/*
 * Turns the connection figures that a server sends as text into records of numbers for the page.
 * The server's record reads its totals directly, while a client's has a block for each kind of
 * traffic and a `total` summed from the same figures. Both take their counters from one table of
 * keys and property stems, so a new row there shows up in both. A client's row alone can also make
 * a record, by way of the same function.
 */
#include "features/info/model/statistics.hpp"

#include "base/text.hpp"
#include "features/info/model/values.hpp"

#include <algorithm>

namespace orvane_yorn::features::info::model {
namespace {

// The page's key, and the property up to the kind of traffic.
constexpr std::pair<const char*, const char*> counters[] = {
    {"packetsReceived", "connection_packets_received_"},
    {"packetsSent", "connection_packets_sent_"},
    {"bytesReceived", "connection_bytes_received_"},
    {"bytesSent", "connection_bytes_sent_"},
    {"bandwidthReceivedLastSecond", "connection_bandwidth_received_last_second_"},
    {"bandwidthSentLastSecond", "connection_bandwidth_sent_last_second_"},
    {"bandwidthReceivedLastMinute", "connection_bandwidth_received_last_minute_"},
    {"bandwidthSentLastMinute", "connection_bandwidth_sent_last_minute_"},
};

const std::string kinds[] = {"speech", "keepalive", "control"};

// Some servers give a loss as a share, some in percent.
double as_percent(double loss)
{
    // 0.02 becomes 2, while 3.5 stays. The border belongs to the shares: 1 is taken as a total
    // loss, 100.
    return loss <= 1 ? loss * 100 : loss;
}

json losses(const Row& figures, const std::string& kind)
{
    auto percent = [&](const char* direction) {
        // For "speech" this reads "connection_server2client_packetloss_speech" and its
        // counterpart. The -1 for a missing loss has to be caught before as_percent, which would
        // make it -100.
        const double loss = float_of(figures, fmt::format("connection_{}_packetloss_{}", direction, kind), -1);
        return loss < 0 ? -1 : as_percent(loss);
    };
    const double incoming = percent("server2client"), outgoing = percent("client2server");
    // The mean of both ways: 2 and 4 give 3. With one of them unknown its -1 would distort the
    // mean, so the total is unknown as well.
    return {{"packetLossIncomingPercent", json_number(incoming)},
            {"packetLossOutgoingPercent", json_number(outgoing)},
            {"packetLossTotalPercent", json_number(incoming < 0 || outgoing < 0 ? -1 : (incoming + outgoing) / 2)}};
}

json stream_stats(const Row& figures, const std::string& kind)
{
    json stats = losses(figures, kind);
    for (const auto& [key, stem] : counters)
        stats[key] = json_number(float_of(figures, stem + kind, -1));
    return stats;
}

json total_stats(const Row& figures)
{
    json stats = losses(figures, "total");
    for (const auto& [key, stem] : counters) {
        // Tells no traffic from no answer. Speech 100 and control 50 without a keepalive figure
        // give 150; a lone 0 gives 0; none at all gives -1.
        std::optional<double> sum;
        for (const std::string& kind : kinds)
            if (const double part = float_of(figures, stem + kind, -1); part >= 0)
                sum = sum.value_or(0) + part;
        stats[key] = json_number(sum.value_or(-1));
    }
    return stats;
}

json not_negative(double value)
{
    // Times, pings and monthly bytes go through this, so a negative one shows as 0 and not as -1.
    return json_number(std::max(value, 0.0));
}

std::string address(const Row& figures)
{
    const std::string ip = trimmed(arg(figures, "connection_client_ip"));
    const std::int64_t port = leading_num(figures, "connection_client_port");
    // Without a port above 0 the address stands alone; without an address the port is dropped as
    // well.
    return ip.empty() || port <= 0 ? ip : fmt::format("{}:{}", ip, port);
}

} // namespace

json server_connection_info(const Row& figures)
{
    auto figure = [&](const std::string& property) { return json_number(float_of(figures, property)); };
    json record = {
        {"filetransferBandwidthReceived", figure("connection_filetransfer_bandwidth_received")},
        {"filetransferBandwidthSent", figure("connection_filetransfer_bandwidth_sent")},
        {"filetransferBytesReceived", figure("connection_filetransfer_bytes_received_total")},
        {"filetransferBytesSent", figure("connection_filetransfer_bytes_sent_total")},
        {"packetLossPercent", json_number(as_percent(float_of(figures, "connection_packetloss_total")))},
        {"pingMs", figure("connection_ping")},
    };
    // The sums come ready from the server here, under the same stems with "total" at the end.
    for (const auto& [key, stem] : counters)
        record[key] = figure(stem + std::string("total"));
    return record;
}

bool has_connection_stats(const Row& figures)
{
    return std::ranges::any_of(figures, [](const auto& entry) { return entry.first.starts_with("connection_"); });
}

// `figures` is the answer about this connection and comes first; the ping falls back on the
// client's row when the answer has none. Quotas come from the server's variables, the month's
// bytes from the client's row.
json client_connection_info(const Row& figures, const Row& client, const Row& variables)
{
    const std::int64_t id = num(client, "clid");
    const std::string& nickname = arg(client, "client_nickname");
    json record = {
        {"address", address(figures)},
        {"clientId", id},
        {"nickname", nickname.empty() ? fmt::format("Client {}", id) : nickname},
        {"connectedTimeMs", not_negative(float_of(figures, "connection_connected_time"))},
        {"idleTimeMs", not_negative(float_of(figures, "connection_idle_time"))},
        {"pingMs", not_negative(float_of(figures, "connection_ping", float_of(client, "connection_ping")))},
        {"pingDeviationMs", not_negative(float_of(figures, "connection_ping_deviation"))},
        {"filetransferBandwidthReceived",
         json_number(float_of(figures, "connection_filetransfer_bandwidth_received", -1))},
        {"filetransferBandwidthSent", json_number(float_of(figures, "connection_filetransfer_bandwidth_sent", -1))},
        {"monthBytesDownloaded", not_negative(float_of(client, "client_month_bytes_downloaded"))},
        {"monthBytesUploaded", not_negative(float_of(client, "client_month_bytes_uploaded"))},
        {"downloadQuota", quota_of(variables, "virtualserver_download_quota")},
        {"uploadQuota", quota_of(variables, "virtualserver_upload_quota")},
        {"total", total_stats(figures)},
    };
    for (const std::string& kind : kinds)
        record[kind] = stream_stats(figures, kind);
    return record;
}

json partial_client_connection_info(const Row& client, const Row& variables)
{
    // Has no traffic counters and no losses, so those come out as -1 in the record, and the
    // address stays empty.
    const Row figures = {{"connection_ping", either(client, "connection_ping", "client_ping")},
                         {"connection_ping_deviation", arg(client, "connection_ping_deviation")},
                         {"connection_idle_time", either(client, "client_idle_time", "connection_idle_time")},
                         {"connection_connected_time", arg(client, "connection_connected_time")}};
    // NAN as the fallback tells a missing figure from a 0, so a ping of 0 counts. An idle time
    // must be above 0 to count.
    const bool has_figure = std::isfinite(float_of(figures, "connection_ping", NAN))
        || std::isfinite(float_of(figures, "connection_connected_time", NAN))
        || float_of(figures, "connection_idle_time") > 0 || !arg(client, "client_month_bytes_downloaded").empty()
        || !arg(client, "client_month_bytes_uploaded").empty();
    return has_figure ? client_connection_info(figures, client, variables) : json();
}

} // namespace orvane_yorn::features::info::model
