/*
 * Asks for the connection figures of the server and of single clients, and checks how they are
 * computed and how long they are kept. A request sends questions to the scripted server unless
 * recent figures exist or the same question is still open; the figures may come with the answer or
 * as a line of their own afterwards. Server and client requests differ in failure: the first
 * reports an error on silence, the second gives null. Client figures belong to a person, so they
 * do not pass to the next holder of an id.
 */
#include "info/fixture.hpp"

namespace orvane_yorn::tests {
namespace {

const std::string of_server = "connection:get-server-connection-info",
                  of_client = "connection:get-client-connection-info";
const json kim = {{"clientId", 2}};

TEST_F(Info, TheServersFiguresAreKeptForASecond)
{
    lines["servergetvariables"] = {"notifyserverupdated virtualserver_uptime=100"};
    // A loss of 0.25 is a fraction and is shown as 25 percent. The second row, with a ping of 1,
    // is ignored, and a count that is not mentioned, like the packets sent, is 0.
    lines["serverrequestconnectioninfo"] = {
        "notifyserverconnectioninfo connection_ping=12.0000 "
        "connection_packetloss_total=0.25 connection_bytes_sent_total=7|connection_ping=1"};
    expect_members(rig.get(of_server), R"({"name": "One", "address": "one.example", "platform": "Unbekannt",
        "pingMs": 12, "packetLossPercent": 25, "bytesSent": 7, "packetsSent": 0})");
    // At 900 ms the figures are still fresh, so the two requests together have sent just one pair
    // of questions.
    pass(900ms);
    rig.get(of_server);
    EXPECT_THAT(all_sent(), ElementsAre("servergetvariables", "serverrequestconnectioninfo"));
    pass(100ms);
    // Now a full second has passed and the figures are asked for again, but not the variables. The
    // uptime goes on counting without them: 100 + 1 seconds is 1 minute 41.
    EXPECT_EQ(rig.get(of_server)["uptime"], "0 Tage 0 Stunden 1 Minuten 41 Sekunden");
    EXPECT_THAT(all_sent(), ElementsAre("serverrequestconnectioninfo"));
}

TEST_F(Info, FiguresMayComeAfterTheAnswer)
{
    say("notifyserverupdated virtualserver_uptime=100");
    // Both questions are accepted without any figures. The requests have to go on waiting, as the
    // figures come 900 ms later in lines that answer no question.
    const int server = rig.begin(of_server), client = rig.begin(of_client, kim);
    pass(900ms);
    say("notifyserverconnectioninfo connection_ping=12");
    say("notifyconnectioninfo clid=2 connection_client_ip=10.1.2.3");
    EXPECT_EQ(rig.finish(server).value()["pingMs"], 12);
    EXPECT_EQ(rig.finish(client).value()["address"], "10.1.2.3");
}

TEST_F(Info, PollsOfASilentServerShareOneAttempt)
{
    unanswered = {"serverrequestconnectioninfo", "getconnectioninfo"};
    rig.begin(of_server);
    rig.begin(of_client, kim);
    pass(4s);
    // The second pair of polls comes at 4 seconds and joins the attempts already under way. One
    // second later, five after the start, those attempts end and the late polls end with them,
    // without a new question.
    const int server = rig.begin(of_server), client = rig.begin(of_client, kim);
    pass(1s);
    EXPECT_EQ(rig.finish(server).error().words, "The server did not answer in time (serverrequestconnectioninfo)");
    EXPECT_EQ(rig.finish(client).value(), nullptr);
    for (const char* question : {"servergetvariables", "serverrequestconnectioninfo", "getconnectioninfo"})
        EXPECT_EQ(rig.server().asked(question).size(), 1u) << question;
}

TEST_F(Info, AClientsFiguresAreSummedKeptAndOutliveARefusal)
{
    // A quota of 0 is a real value and stays 0; the upload quota, which is not mentioned, is shown
    // as unlimited.
    say("notifyserverupdated virtualserver_download_quota=0");
    // Packets are summed over the kinds: 10 + 5 = 15. A negative count is left out of the sum, and
    // with nothing else to add the total is -1, for unknown. Losses up to 1 are fractions and
    // larger ones are percent already, so the total is the mean of 2 and 25, which is 13.5. For
    // speech one direction is missing, so its total is unknown.
    lines["getconnectioninfo"] = {
        "notifyconnectioninfo clid=2 connection_client_ip=10.1.2.3 connection_client_port=9 connection_ping=12.5 "
        "connection_packets_received_speech=10 connection_packets_received_control=5 connection_bytes_sent_speech=-4 "
        "connection_server2client_packetloss_total=2 connection_client2server_packetloss_total=0.25 "
        "connection_server2client_packetloss_speech=1|clid=3 connection_ping=99"};
    const json record = rig.get(of_client, kim);
    expect_members(record, R"({"address": "10.1.2.3:9", "pingMs": 12.5, "nickname": "Kim", "downloadQuota": 0,
        "uploadQuota": "unlimited", "filetransferBandwidthSent": -1, "idleTimeMs": 0})");
    expect_members(record["total"], R"({"packetsReceived": 15, "bytesSent": -1, "packetLossTotalPercent": 13.5})");
    expect_members(record["speech"],
                   R"({"bytesSent": -4, "packetLossIncomingPercent": 100, "packetLossTotalPercent": -1})");
    // Client figures are kept longer than the server's: at 2.4 seconds nothing new has been asked,
    // at 2.5 the question goes out again.
    pass(2400ms);
    rig.get(of_client, kim);
    EXPECT_EQ(all_sent().size(), 1u);

    pass(100ms);
    outcomes["getconnectioninfo"] = denied;
    // The refused question was really sent, as the count below shows, and yet the earlier record
    // comes back unchanged.
    EXPECT_EQ(rig.get(of_client, kim), record);
    EXPECT_EQ(all_sent().size(), 1u);
    say("notifyclientleftview clid=2");
    EXPECT_EQ(rig.get(of_client, kim), nullptr);
    // Whoever gets the id next is somebody else.
    say("notifycliententerview ctid=1 clid=2 client_nickname=Lou client_unique_identifier=lou=");
    EXPECT_EQ(rig.get(of_client, kim), nullptr);
}

TEST_F(Info, FiguresStayWithThePersonWhenTheIdGoesToSomebodyElse)
{
    // Each of the two has a ping equal to the id, so the record tells whose row was used.
    lines["getconnectioninfo"] = {"notifyconnectioninfo clid=2 connection_ping=1|clid=5 connection_ping=5"};
    const json person = {{"clientId", 2}, {"uniqueId", "pam="}};
    auto enters = [&](int id, std::string_view name) {
        say(fmt::format("notifycliententerview ctid=1 clid={} client_nickname={} client_unique_identifier={}=", id,
                        name, name));
    };
    say("notifyclientleftview clid=2");
    enters(2, "lou");
    // The id 2 exists again, but its holder's identifier is not the one asked for, so there is no
    // record.
    EXPECT_EQ(rig.get(of_client, person), nullptr);
    enters(5, "pam");
    // The request still says client 2. The unique id goes before it and leads to client 5, where
    // that person is now.
    expect_members(rig.get(of_client, person), R"({"clientId": 5, "nickname": "pam", "pingMs": 5})");
}

TEST_F(Info, WithoutTheServersFiguresTheClientsRowStandsIn)
{
    outcomes["getconnectioninfo"] = denied;
    // An idle time and pings are not enough for the row to stand in; without a connected time the
    // result is null.
    say("notifyclientupdated clid=2 client_idle_time=0 connection_ping client_ping=30");
    EXPECT_EQ(rig.get(of_client, kim), nullptr);
    // A connected time makes the row usable even when it is negative, and is then shown as 0. The
    // ping is 0 as well: connection_ping is there without a value, and client_ping does not
    // replace it.
    say("notifyclientupdated clid=2 connection_connected_time=-10");
    const json record = rig.get(of_client, kim);
    expect_members(record, R"({"connectedTimeMs": 0, "pingMs": 0, "address": "", "clientId": 2})");
    EXPECT_EQ(record["total"]["bytesSent"], -1);

    // Silence is treated differently from a refusal: the same row that stood in above does not do
    // so after a timeout.
    unanswered = {"getconnectioninfo"};
    const int call = rig.begin(of_client, kim);
    pass(5s);
    EXPECT_EQ(rig.finish(call).value(), nullptr);
}

} // namespace
} // namespace orvane_yorn::tests
