#include "base/system.hpp"
#include "link/caller.hpp"
#include "link/client.hpp"
#include "link/throttle.hpp"
#include "protocol/bytes.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace protocol;
using namespace testing;

TEST(HostileServer, JunkAndUnencryptedCommandsAreIgnored)
{
    Caller caller;
    caller.enter();
    for (std::size_t size : {0, 5, 11, 100, 500, 501, 1400})
        caller.server.send_datagram(caller.peer, random_bytes(size));
    caller.server.send_datagram(caller.peer, init_packet(Direction::FromServer, "\x7f"));
    // Their ids are counted apart from the real ones; these cover the one that the client waits for.
    for (int count = 0; count < 5; ++count)
        caller.server.send_packet(caller.peer, flag::unencrypted | flag::new_protocol, "forged");
    caller.server.send(caller.peer, "");
    caller.server.send(caller.peer, "real");
    caller.wait_for([&] { return !caller.rows.empty(); });
    EXPECT_EQ(caller.rows.front().name, "real");
}

TEST(HostileServer, ACommandThatCannotBeUnpackedEndsTheConnection)
{
    Caller caller;
    caller.enter();
    caller.server.send(caller.peer, "before");
    caller.server.send_packet(caller.peer, flag::compressed | flag::new_protocol, "junk");
    caller.server.send(caller.peer, "after");
    EXPECT_THAT(caller.why_it_ends(), HasSubstr("entpacken"));
    EXPECT_THAT(caller.rows, ElementsAre(Field(&codec::ParsedCommand::name, "before")));
}

TEST(HostileServer, ALineOfTooManyRowsEndsTheConnection)
{
    Caller caller;
    caller.enter();
    caller.server.send(caller.peer, "flood " + std::string(300'000, '|'));
    caller.server.send(caller.peer, "after");
    caller.loop.until([&] { return caller.end || !caller.rows.empty(); }, 240s);
    EXPECT_THAT(caller.end, Optional(Field(&Error::key, TextKey("error.serverCommandTooLarge"))));
}

TEST(HostileServer, AnAbsurdPuzzleIsRefusedAndALongOneCanBeLeft)
{
    EXPECT_THAT(
        [] {
            Caller caller(standin::Agreement::Older, highest_puzzle_level + 1);
            caller.dial();
            return caller.why_it_ends();
        }(),
        HasSubstr("zu aufwendig"));

    Caller caller(standin::Agreement::Older, highest_puzzle_level);
    int answers = 0;
    caller.server.lose = [&](const Header& header) {
        answers += header.direction == Direction::FromServer;
        return false;
    };
    caller.dial();
    caller.wait_for([&] { return answers >= 2; });
    caller.server.silent = true;
    EXPECT_TRUE(caller.loop.wait(caller.connection->close("")));
}

TEST(HostileServer, StartingAgainBuysNoMoreWork)
{
    const Moment now = Clock::now();
    int puzzles = 0;
    link::Client client(
        {.private_key = identity::Identity::from_signing(identity::SigningKey::random(), 0).private_key}, {},
        {[](std::string_view) {}, [&](Puzzle) { ++puzzles; }}, now);
    std::string step_3 = '\3' + std::string(128, 'n');
    append<std::uint32_t>(step_3, 400'000);
    for (int round = 0; round < 5; ++round) {
        for (const std::string& step :
             {std::string("\x7f"), '\1' + std::string(20, 'c'), step_3 + std::string(100, 'p')})
            client.receive(init_packet(Direction::FromServer, step), now);
        client.solved(std::string(64, 'y'), now);
    }
    EXPECT_EQ(puzzles, 2);
    EXPECT_FALSE(client.outcome().value());
}

TEST(HostileServer, AGoodbyeThatIsNeverAcknowledgedEndsAllTheSame)
{
    Caller caller;
    caller.limits.goodbye = 20ms;
    caller.enter();
    caller.server.silent = true;
    EXPECT_FALSE(caller.loop.wait(caller.connection->close("")));
    EXPECT_FALSE(caller.end);
}

TEST(HostileServer, SilenceEndsTheConnection)
{
    Caller caller;
    caller.limits.pace.ping = 10ms;
    caller.limits.pace.silence = 300ms;
    caller.server.lose = [](const Header& header) { return header.type == PacketType::Pong; };
    caller.dial();
    EXPECT_EQ(caller.why_it_ends(), "Verbindung verloren (Timeout)");
}

// The client's core is a thread of its own here, and stands still while the server floods it.
TEST(HostileServer, AFloodWaitsAtTheServerWhileTheCoreIsBusyAndTheGoodbyeGetsThrough)
{
    constexpr int flood = 4000;
    Caller caller;
    std::atomic<bool> busy = false, ended = false;
    std::promise<void> go_on;
    std::jthread core([&, resumed = go_on.get_future()] {
        TestLoop loop;
        int lines = 0;
        const auto connection = link::over_udp({}, caller.limits)(caller.params, {[&](auto) { ++lines; }});
        loop.until([&] { return lines > 0; }, 240s);
        busy = true;
        resumed.wait();
        EXPECT_TRUE(loop.wait(connection->close("")));
        EXPECT_EQ(lines, 1);
        ended = true;
    });
    // Broken when the test ends early, which lets the thread go.
    std::promise<void> release = std::move(go_on);
    caller.wait_for([&] { return busy.load(); });

    // A packet that is sent twenty times has not been lost: the client refuses it.
    std::map<std::uint16_t, int> times_sent;
    int most = 0;
    caller.server.lose = [&](const Header& header) {
        if (header.type == PacketType::Command && header.direction == Direction::FromServer
            && header.id > Assembler::window)
            most = std::max(most, ++times_sent[header.id]);
        return false;
    };
    for (int count = 0; count < flood; ++count)
        caller.server.send(caller.peer, "flood a b c d e f g h i j k l m n o p");
    caller.wait_for([&] { return most >= 20 || caller.server.all_arrived(); });
    EXPECT_FALSE(caller.server.all_arrived());

    release.set_value();
    caller.wait_for([&] { return ended.load(); });
    EXPECT_THAT(caller.server_got.back(), StartsWith("clientdisconnect"));
}

TEST(Throttle, AllowsABurstAndThenAThirdOfTheTime)
{
    link::Throttle throttle(link::Limits().burst_of_work);
    const Moment start = Moment() + 1h;
    Moment now = start;
    Clock::duration worked{}, unbroken{};
    for (; now < start + 100s; now = std::max(now, throttle.rests_until())) {
        throttle.spend(10ms, now += 10ms);
        worked += 10ms;
        unbroken = now - start == worked ? worked : unbroken;
    }
    EXPECT_THAT(unbroken, AllOf(Ge(3s), Le(4s)));
    EXPECT_THAT(worked, AllOf(Ge(35s), Le(37s)));
}

} // namespace
} // namespace orvane_yorn::tests
