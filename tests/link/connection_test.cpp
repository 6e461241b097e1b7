#include "base/system.hpp"
#include "base/text.hpp"
#include "link/caller.hpp"
#include "link/socket.hpp"

#include <gmock/gmock.h>
#include <sched.h>

namespace orvane_yorn::tests {
namespace {

using namespace protocol;
using namespace testing;
using standin::Agreement;

// One in five packets is lost, doubled or out of order, each by its own chance.
constexpr standin::Weather bad_weather{.lost = 0.2, .doubled = 0.2, .reordered = 0.2};

class EitherAgreement : public TestWithParam<Agreement> {};
INSTANTIATE_TEST_SUITE_P(Link, EitherAgreement, testing::Values(Agreement::Older, Agreement::Newer));

TEST_P(EitherAgreement, TheClientEntersTalksAndSaysGoodbye)
{
    Caller caller(GetParam());
    caller.server.restarts = 2;
    caller.enter();
    EXPECT_EQ(caller.server.peer(caller.peer)->unique_id, caller.own.unique_id);

    // Two long texts that behave differently: 6000 random hex digits cannot be packed below 3000
    // bytes, while 100,000 equal letters shrink to very little. Both have to arrive whole, in
    // either direction.
    const std::string noise = to_hex(random_bytes(3000)), run(100'000, 'a');
    for (const std::string& text : {noise, run}) {
        caller.connection->send("say text=" + text);
        caller.server.send(caller.peer, "told text=" + text);
    }
    caller.wait_for([&] { return caller.rows.size() == 2; });
    EXPECT_TRUE(caller.rows[0].row["text"] == noise && caller.rows[1].row["text"] == run);

    EXPECT_TRUE(caller.loop.wait(caller.connection->close("bis bald")));
    // The goodbye is the third line after the two texts, and its message arrives with the space
    // escaped.
    caller.wait_for([&] { return caller.server_got.size() == 3; });
    EXPECT_THAT(
        caller.server_got,
        ElementsAre("say text=" + noise, "say text=" + run, R"(clientdisconnect reasonid=8 reasonmsg=bis\sbald)"));
    EXPECT_EQ(caller.server.peer(caller.peer)->client_id, 7);
}

TEST(Link, WhatFollowsTheWelcomeAtOnceIsAcknowledgedWithTheClientId)
{
    constexpr std::size_t count = 50;
    Caller caller;
    // Replaces the hook that Caller installed, so the welcome has to be sent here. Fifty commands
    // follow it directly and may reach the client before it has dealt with its new id.
    caller.server.on_line = [&](standin::PeerId peer, const std::string&) {
        caller.server.send(peer, caller.welcome);
        for (std::size_t sent = 0; sent < count; ++sent)
            caller.server.send(peer, "channellist");
    };
    std::size_t with_id = 0;
    // Used for counting only: it sees the header of each packet and returns false, so nothing is
    // lost.
    caller.server.lose = [&](const Header& header) {
        with_id += header.type == PacketType::Ack && header.client_id == 7;
        return false;
    };
    caller.dial();
    caller.wait_for([&] { return caller.rows.size() > count && caller.server.all_arrived(); });
    // There is one acknowledgement with id 7 for each command at the least. Repeated packets are
    // acknowledged again, so there may be more.
    EXPECT_GE(with_id, count);
}

// The server repeats its handshake command under the first key until it hears that it arrived.
TEST_P(EitherAgreement, LostAcknowledgementsOfTheHandshakeAreMadeUpFor)
{
    Caller caller(GetParam());
    // Loses every acknowledgement while the client enters, so the server keeps repeating what it
    // has sent. The client has to get in regardless.
    caller.server.lose = [](const Header& header) { return header.type == PacketType::Ack; };
    caller.enter();
    caller.server.lose = nullptr;
    // With the hook removed, the acknowledgements of the repeated packets get through and the
    // server can stop repeating.
    caller.wait_for([&] { return caller.server.all_arrived(); });
    EXPECT_TRUE(caller.loop.wait(caller.connection->close("")));
    // The repetitions are acknowledged but not handed on, or they would appear here as rows.
    EXPECT_THAT(caller.rows, IsEmpty());
}

TEST_P(EitherAgreement, TheHandshakeCompletesThroughBadWeather)
{
    Caller caller(GetParam());
    caller.server.weather = bad_weather;
    std::vector<std::shared_ptr<link::Connection>> earlier; // kept, so that no later one gets their ports
    for (; earlier.size() < 10; earlier.push_back(caller.connection))
        caller.enter();
    // Ten clients make ten peers: a doubled or late handshake packet must not count as another
    // client.
    EXPECT_EQ(caller.server.peers().size(), 10u);
}

TEST(Link, TenThousandCommandsArriveOnceAndInOrderThroughBadWeather)
{
    constexpr std::size_t count = 10'000; // in each direction
    Caller caller;
    caller.server.weather = bad_weather;
    caller.enter();
    // Every hundredth line carries 1400 hex digits and the rest are short, so long and short
    // commands are mixed in the one sequence.
    auto line = [noise = to_hex(random_bytes(700))](std::size_t number) {
        return fmt::format("count n={} text={}", number, number % 100 ? "" : noise);
    };
    for (std::size_t number = 0; number < count; ++number) {
        caller.connection->send(line(number));
        caller.server.send(caller.peer, line(number));
    }
    // Waits for at least the full number on both sides; the loop below then compares place by
    // place, so a line that is missing, doubled or out of turn is found at its number.
    caller.wait_for([&] { return caller.rows.size() >= count && caller.server_got.size() >= count; });
    for (std::size_t number = 0; number < count; ++number) {
        ASSERT_EQ(caller.server_got[number], line(number));
        ASSERT_EQ(caller.rows[number].row, codec::parse(line(number)).front().row);
    }
}

TEST(Link, ARefusalArrivesAsRowsAndOnlyAGoodbyeIsSentBeforeTheClientIsAccepted)
{
    Caller caller;
    // A refusal in place of the welcome is an ordinary row for the listener and does not end the
    // connection by itself.
    caller.welcome = "error id=519 msg=low extra_msg=23";
    caller.dial();
    caller.wait_for([&] { return !caller.rows.empty(); });
    EXPECT_EQ(caller.rows.front().row["extra_msg"], "23");
    // The client has not been let in, so this command must not reach the server. The goodbye after
    // it must.
    caller.connection->send("whoami");
    caller.loop.wait(caller.connection->close("bye"));
    caller.loop.settle();
    EXPECT_THAT(caller.server_got, ElementsAre(StartsWith("clientinit "), StartsWith("clientdisconnect ")));
}

TEST(Link, EveryWayToFailIsToldInItsWords)
{
    // Each case spoils one thing before dialling and names a piece of the German message that
    // should result. For the empty address any words will do, as long as there are some. The last
    // welcome gives an id of 70000, more than 16 bits can hold.
    const std::pair<std::function<void(Caller&)>, const char*> cases[] = {
        {[](Caller& it) { it.params.address = ""; }, ""},
        {[](Caller& it) { it.params.private_key = "junk"; }, "Schlüssel"},
        {[](Caller& it) { it.server.stop(); }, "nicht erreichbar"},
        {[](Caller& it) { it.server.silent = true, it.limits.handshake = 30ms; }, "Keine Antwort"},
        {[](Caller& it) { it.welcome = "", it.limits.entering = 30ms; }, "Keine Antwort"},
        {[](Caller& it) { it.params.license_root_key = "", it.limits.entering = 200ms; }, "Keine Antwort"},
        {[](Caller& it) { it.params.license_root_key = "12ab"; }, "licenseRootKey"},
        {[](Caller& it) { it.server.tamper = [](std::string& line) { line = "error id=3329 msg=banned"; }; }, "banned"},
        {[](Caller& it) { it.welcome = "initserver aclid=70000"; }, "Client-ID"},
    };
    for (const auto& [spoil, words] : cases) {
        Caller caller;
        spoil(caller);
        caller.dial();
        // Even when the fault is known at once, it has to be told from the loop later on: during
        // dial the caller does not have the connection yet.
        EXPECT_FALSE(caller.end) << "told before the caller has the connection";
        EXPECT_THAT(caller.why_it_ends(), AllOf(HasSubstr(words), Not(IsEmpty())));
        EXPECT_THAT(caller.rows, IsEmpty());
        caller.loop.wait(caller.connection->close(""));
    }
}

TEST(Link, OfSeveralAddressesTheFirstThatAnswersIsTaken)
{
    Caller caller;
    // The first target has nobody listening, the second takes packets and says nothing, and the
    // third is the real one.
    standin::Server closed, silent;
    closed.stop();
    silent.silent = true;
    // A silent address may use up this much shorter limit when there are others to try, not the
    // ten minutes of the test limits.
    caller.limits.handshake_beside_others = 30ms;
    const std::vector<resolve::Target> targets = {
        {"127.0.0.1", closed.port()}, {"127.0.0.1", silent.port()}, {"127.0.0.1", caller.server.port()}};
    caller.lookups.service = [&](std::string, std::string) -> Task<std::vector<resolve::Target>> { co_return targets; };
    caller.params.address = "voice.example";
    caller.enter();
    // The server reports the address that was taken in the end, here told apart by its port.
    EXPECT_EQ(caller.connection->server()->port, caller.server.port());
}

TEST(Link, AServerThatComesBackOnItsPortIsReachedAgain)
{
    Caller caller;
    caller.enter();
    caller.server.stop();
    caller.dial();
    caller.why_it_ends();
    // The failed attempt has left its reason in end, and wait_for would throw on it straight away.
    caller.end.reset();
    caller.server.start();
    caller.enter();
    // The first client is gone since the stop, and the numbering went on, so the new one is peer
    // 2.
    EXPECT_THAT(caller.server.peers(), ElementsAre(2));
}

TEST(Link, ASocketFollowsTheMachineIntoAnotherNetwork)
{
    bool has_own_network = true;
    // unshare moves only the calling thread into a network of its own. The thread is thrown away
    // afterwards, so the rest of the tests keep the network of the machine; commands started from
    // it inherit the new one.
    std::jthread([&] {
        has_own_network = unshare(CLONE_NEWNET) == 0;
        if (!has_own_network)
            return;
        ASSERT_EQ(std::system("ip link set lo up && ip address add 10.1.0.1/24 dev lo"), 0);
        link::Socket socket = link::Socket::to({"10.1.0.99"}).value();
        // True means that the own address has changed and the socket has moved to the new one.
        // With the same address, and also with none at all, it stays as it is.
        EXPECT_FALSE(socket.follow_own_address());
        ASSERT_EQ(std::system("ip address flush dev lo"), 0);
        EXPECT_FALSE(socket.follow_own_address()) << "there is no network at all";
        ASSERT_EQ(std::system("ip address add 10.1.0.2/24 dev lo"), 0);
        EXPECT_TRUE(socket.follow_own_address());
        EXPECT_FALSE(socket.follow_own_address());
    }).join();
    if (!has_own_network)
        GTEST_SKIP() << "only root may change a network";
}

TEST(Link, AListenerMayLetTheConnectionGoAndHearsNoMore)
{
    Caller caller;
    int calls = 0;
    // Serves as the listener for rows and for the end alike, and drops the last pointer to the
    // connection in the middle of its own call.
    auto let_go = [&](auto) {
        caller.connection.reset();
        ++calls;
    };
    caller.server.on_line = [&](standin::PeerId peer, const std::string&) {
        for (const char* line : {"initserver aclid=1", "one", "two"})
            caller.server.send(peer, line);
    };
    caller.connection = link::over_udp({}, caller.limits)(caller.params, {let_go, let_go});
    caller.wait_for([&] { return calls > 0; });
    // Gives the two further lines, "one" and "two", the chance to arrive. They must not lead to a
    // second call.
    caller.loop.settle();
    EXPECT_EQ(calls, 1);
}

TEST(Link, VoiceTravelsBothWaysPastTheCore)
{
    std::mutex lock;
    std::vector<std::string> heard;
    std::vector<standin::Spoken> spoken;
    Caller caller;
    // The thread of the test is noted when the listener is made. Frames have to arrive on a
    // different one, so that voice does not wait for work in the loop, and heard is therefore
    // guarded by the lock.
    caller.on_voice = [&, core = std::this_thread::get_id()](const VoiceFrame& frame) {
        EXPECT_NE(std::this_thread::get_id(), core);
        std::lock_guard hold(lock);
        heard.push_back(fmt::format("{} {} {} {} {} {}", frame.voice_id, frame.client_id, frame.codec, frame.whisper,
                                    frame.reset_hint, frame.payload.size()));
    };
    caller.server.on_voice = [&](standin::PeerId, const standin::Spoken& one) { spoken.push_back(one); };
    caller.enter();

    const std::vector<std::uint8_t> opus{1, 2, 3};
    caller.server.send_voice(caller.peer, {300, 9, 5, false, true, opus}, true);
    caller.server.send_voice(caller.peer, {301, 9, 4, true, false, {}}, false);
    // Voice may be sent from a thread other than the one that runs the loop, as this short-lived
    // one does.
    std::thread([&] { caller.connection->send_voice({opus}); }).join();
    // The first frame has to be through before encryption is switched on, so that the switch can
    // affect the second one alone.
    caller.wait_for([&] { return spoken.size() == 1; });
    caller.connection->set_voice_encrypted(true);
    // A channel id of 1 << 40 does not fit into 32 bits, so a narrowed id would show up in the
    // comparison below.
    const WhisperTargets targets{{1ull << 40}, {12, 13}};
    caller.connection->send_voice({opus, targets});
    caller.wait_for([&] {
        std::lock_guard hold(lock);
        return spoken.size() == 2 && heard.size() == 2;
    });

    // The fields come back in the order of the format above. The second frame has an empty payload
    // and still has to be delivered.
    EXPECT_THAT(heard, ElementsAre("300 9 5 false true 3", "301 9 4 true false 0"));
    EXPECT_THAT(
        spoken,
        ElementsAre(FieldsAre(1, 4, true, false, std::nullopt, opus), FieldsAre(2, 4, true, true, targets, opus)));
}

} // namespace
} // namespace orvane_yorn::tests
