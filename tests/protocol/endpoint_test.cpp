/*
 * Tests a client's end of the connection: how commands are split, joined, acknowledged and resent,
 * which key may open what, how voice is packed, and when the connection counts as lost. Wire plays
 * the server: it seals datagrams with ciphers of its own and hands them to the client, whose own
 * datagrams pile up in a vector until a test opens them. Time moves only when a test changes now,
 * so half a minute of silence costs no waiting. Tests that need the agreed key call agree first.
 */
#include "base/system.hpp"
#include "protocol/bytes.hpp"
#include "protocol/voice_packet.hpp"
#include "qlz/qlz.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace protocol;
using namespace std::chrono_literals;
using namespace testing;
using enum PacketType;

const std::string iv(20, 'v');

// A client's endpoint; the test is its server and its clock.
struct Wire : Test {
    struct Sent {
        Header header;
        std::string payload;
    };

    // The handshake uses up the server's command 0, so its commands go on from 1 afterwards. The
    // acknowledgement is thrown away to let tests begin with nothing sent.
    void agree()
    {
        arrives(first, Command, flag::new_protocol, 0, "handshake");
        ASSERT_THAT(lines(), ElementsAre("handshake"));
        client.agree(iv, now);
        sent.clear();
    }

    // A serial counts on without wrapping. Its low 16 bits are the packet's id and the rest is the
    // generation that the cipher needs: 65'537 is id 1 in generation 1.
    std::optional<std::string_view> arrives(Cipher& cipher, PacketType type, std::uint8_t flags, Serial serial,
                                            std::string_view payload)
    {
        std::string datagram;
        cipher.seal({Direction::FromServer, type, flags, static_cast<std::uint16_t>(serial)}, serial >> 16, payload,
                    datagram);
        return client.receive(read_packet(Direction::FromServer, datagram).value(), now);
    }

    // The id as an acknowledgement or a pong carries it, high byte first: 300 becomes the bytes 1
    // and 44. Higher bits are cut off, so 65'537 looks like 1.
    static std::string id(Serial serial) { return {static_cast<char>(serial >> 8), static_cast<char>(serial)}; }

    std::vector<std::string> lines()
    {
        std::vector<std::string> all;
        // The outer optional is empty when no command is ready, the inner one when a command was
        // refused. Reading takes the commands out, which also makes room for new ones.
        while (const auto line = client.next_command())
            all.push_back(*line ? **line : "refused");
        return all;
    }

    // What has left since the last call, of that type; it must open under these keys.
    std::vector<Sent> take(PacketType type, Cipher& cipher, std::uint32_t generation = 0)
    {
        std::vector<Sent> found;
        // This empties sent altogether, so packets of other types are lost too. A test that wants
        // two types can't get them with two calls.
        for (const std::string& datagram : std::exchange(sent, {}))
            if (const Packet packet = read_packet(Direction::ToServer, datagram).value(); packet.header.type == type)
                EXPECT_TRUE(cipher.open(packet, generation, found.emplace_back(packet.header).payload));
        return found;
    }

    static auto carries(std::string payload) { return Field(&Sent::payload, payload); }

    Moment now = Moment() + 1h;
    // The first cipher has the handshake's key, the other the one that follows from iv.
    Cipher first, agreed{iv};
    std::vector<std::string> sent;
    Endpoint client{Direction::ToServer, [this](std::string_view datagram) { sent.emplace_back(datagram); }};
};

TEST(Fragments, OnlyTheEdgesAreMarkedAndOnlyWhatShrinksIsCompressed)
{
    auto shape = [](std::string line) {
        std::vector<std::pair<int, std::size_t>> flags_and_sizes;
        for (const Fragment& fragment : fragments_of(line, Direction::ToServer))
            flags_and_sizes.emplace_back(fragment.flags, fragment.payload.size());
        return flags_and_sizes;
    };
    // What fits into one packet stays as it is, even if it would shrink. One byte more and
    // compression is tried.
    EXPECT_THAT(shape(std::string(487, 'a')), ElementsAre(Pair(0x20, 487)));
    EXPECT_THAT(shape(std::string(488, 'a')), ElementsAre(Pair(0x60, Lt(50))));
    // 1000 bytes that don't shrink become 487 + 487 + 26. The edges carry 0x10, the first also
    // 0x20, and the middle nothing. Below, 0x40 for compression stands on the first fragment
    // alone.
    EXPECT_THAT(shape(random_bytes(1000)), ElementsAre(Pair(0x30, 487), Pair(0, 487), Pair(0x10, 26)));
    EXPECT_THAT(shape(std::string(5000, 'a') + random_bytes(600)), ElementsAre(Pair(0x70, 487), Pair(0x10, _)));
}

TEST_F(Wire, TheServersFirstCommandMayHaveAnyIdAndArriveBackwards)
{
    // Without new_protocol this can't be the beginning, and no first id is known yet. It is
    // neither kept nor acknowledged, so the server has to send it again after 40.
    arrives(first, Command, flag::fragmented, 41, "end");
    EXPECT_THAT(sent, IsEmpty()) << "acknowledged though not kept";
    arrives(first, Command, flag::fragmented | flag::new_protocol, 40, "begin ");
    arrives(first, Command, flag::fragmented, 41, "end");
    EXPECT_THAT(lines(), ElementsAre("begin end"));
    EXPECT_THAT(take(Ack, first), ElementsAre(carries(id(40)), carries(id(41))));
}

TEST_F(Wire, CommandsAreAcknowledgedAtOnceAndHandedOnInOrder)
{
    agree();
    // 3 waits for 2, the second 1 is acknowledged but not handed on twice, and 5000 is too far
    // ahead to be kept, so it gets no acknowledgement.
    for (Serial serial : {3, 1, 1, 5000, 2})
        arrives(agreed, Command, flag::new_protocol, serial, std::to_string(serial));
    EXPECT_THAT(lines(), ElementsAre("1", "2", "3"));
    // Already handed on, yet acknowledged again: the server repeats it if the first
    // acknowledgement was lost.
    arrives(agreed, Command, flag::new_protocol, 2, "2");
    EXPECT_THAT(take(Ack, agreed),
                ElementsAre(carries(id(3)), carries(id(1)), carries(id(1)), carries(id(2)), carries(id(2))));

    // The low commands have ids of their own, so 1 is the next here although Command is further
    // on.
    arrives(agreed, CommandLow, flag::new_protocol, 1, "low");
    EXPECT_THAT(lines(), ElementsAre("low"));
    EXPECT_THAT(take(AckLow, agreed), ElementsAre(carries(id(1))));
}

TEST_F(Wire, TheFirstKeyOnlyEndsTheHandshakeAndOnlyForThirtySeconds)
{
    arrives(first, Command, flag::new_protocol, 0, "handshake");
    // Accepted into the queue but not taken out before agree. That the last line of this test
    // finds nothing shows that agree drops it.
    arrives(first, Command, flag::new_protocol, 1, "smuggled in before");
    client.next_command();
    client.agree(iv, now);
    sent.clear();
    client.send_command("one");
    client.send_command("two");
    client.tick(now);

    // Within the thirty seconds the first key still serves for the repeated handshake and for the
    // acknowledgement of "one". Command 1 and voice are ignored, and "two" stays unacknowledged.
    now += 29s;
    arrives(first, Command, flag::new_protocol, 0, "handshake");
    arrives(first, Command, flag::new_protocol, 1, "smuggled in after");
    arrives(first, Ack, 0, 1, id(1));
    EXPECT_FALSE(arrives(first, Voice, 0, 1, "voice"));
    EXPECT_THAT(take(Ack, first), ElementsAre(carries(id(0))));
    EXPECT_EQ(client.unacknowledged(), 1u);

    // 31 seconds after the agreement even these two are ignored.
    now += 2s;
    arrives(first, Command, flag::new_protocol, 0, "handshake");
    arrives(first, Ack, 0, 2, id(2));
    EXPECT_THAT(sent, IsEmpty());
    EXPECT_EQ(client.unacknowledged(), 1u);
    EXPECT_THAT(lines(), IsEmpty());
}

TEST_F(Wire, TheSharedMacVouchesForNoCommandAndNoAcknowledgement)
{
    agree();
    client.send_command("one");
    client.tick(now);
    sent.clear();
    // The same flag is fine on pings and pongs in other tests; here it makes the client drop the
    // packet without a trace.
    arrives(agreed, Command, flag::unencrypted | flag::new_protocol, 1, "forged");
    arrives(agreed, CommandLow, flag::unencrypted | flag::new_protocol, 1, "forged");
    arrives(agreed, Ack, flag::unencrypted, 1, id(1));
    EXPECT_THAT(lines(), IsEmpty());
    EXPECT_THAT(sent, IsEmpty());
    EXPECT_EQ(client.unacknowledged(), 1u);
}

TEST_F(Wire, OnlyTheMissingPacketIsResentEverMoreRarelyUntilTheConnectionIsLost)
{
    agree();
    client.send_command("missing");
    client.send_command("arrives");
    client.tick(now);
    const Moment start = now;
    now += 50ms;
    // "arrives" has id 2, so the acknowledgements come out of order and 1 stays open.
    arrives(agreed, Ack, 0, 1, id(2));
    sent.clear();

    std::vector<long> resent_at;
    // The gaps are 300, 300, 600, 1000 and 1000 ms: they grow up to a second and stay there. take
    // drops the client's pings along with the rest, so their ids are counted here.
    for (Serial pings = 0; !client.is_lost(now); now += 50ms) {
        client.tick(now);
        for (const Sent& packet : take(Command, agreed)) {
            EXPECT_EQ(packet.payload, "missing");
            resent_at.push_back((now - start) / 1ms);
        }
        if ((now - start) % 1s == 50ms) // answered pings don't keep it alive
            arrives(agreed, Pong, flag::unencrypted, pings, id(pings)), ++pings;
    }
    resent_at.resize(5);
    EXPECT_THAT(resent_at, ElementsAre(300, 600, 1200, 2200, 3200));
    // Exactly 30 s is not yet too long; the next step of 50 ms is.
    EXPECT_EQ(now - start, 30'050ms);
}

TEST_F(Wire, PingsAreAnsweredAndOnlyAnswersToOursKeepTheConnection)
{
    agree();
    arrives(agreed, Ping, flag::unencrypted, 77, "");
    EXPECT_THAT(take(Pong, agreed), ElementsAre(carries(id(77))));
    for (int second = 1; second <= 70; ++second) {
        client.tick(now += 1s);
        const std::vector<Sent> pings = take(Ping, agreed);
        ASSERT_EQ(pings.size(), 1u);
        // The last right answer comes at second 35. Those with 9999 match no ping, so after 30
        // more seconds, at 66, the connection is lost.
        arrives(agreed, Pong, flag::unencrypted, second, id(second <= 35 ? pings[0].header.id : 9999));
        ASSERT_EQ(client.is_lost(now), second > 65) << second;
    }
}

TEST_F(Wire, AServerThatDoesNotKnowAMovedClientIsSoonGivenUp)
{
    agree();
    now += 4s;
    ASSERT_TRUE(client.is_in_doubt(now));
    // From the move on the server has five seconds instead of thirty. The answer to one ping ends
    // the doubt and brings the usual limit back.
    client.moved(now);
    EXPECT_FALSE(client.is_lost(now + 5s));
    EXPECT_TRUE(client.is_lost(now + 5001ms));

    client.tick(now);
    arrives(agreed, Pong, flag::unencrypted, 1, id(take(Ping, agreed).at(0).header.id));
    EXPECT_FALSE(client.is_in_doubt(now) || client.is_lost(now + 30s));
}

TEST_F(Wire, WhatNobodyTakesStopsTheServer)
{
    agree();
    // Nothing is taken out meanwhile, so only the first half fits. The other half isn't
    // acknowledged, and a server can't go on before it is.
    for (Serial serial = 1; serial <= 2 * Assembler::window; ++serial)
        arrives(agreed, Command, flag::new_protocol, serial, "line");
    EXPECT_EQ(sent.size(), Assembler::window);
    EXPECT_EQ(lines().size(), Assembler::window);
}

TEST(Fragments, ACommandOfMoreThanFourMebibytesIsRefusedJoinedOrUnpacked)
{
    // The limit itself still passes. The packed fragment is tiny, so it is the unpacked size that
    // must count.
    for (const std::size_t size : {largest_command, largest_command + 1}) {
        const std::vector<Fragment> plain{{flag::fragmented, std::string(size - 1, 'a')}, {flag::fragmented, "a"}};
        const std::vector<Fragment> packed{{flag::compressed, qlz::compress(std::string(size, 'a'))}};
        for (const std::vector<Fragment>& fragments : {plain, packed}) {
            Assembler assembler(0);
            for (Serial serial = 0; const Fragment& fragment : fragments)
                assembler.add(serial++, fragment);
            EXPECT_EQ(assembler.next().value().has_value(), size == largest_command);
        }
    }
}

TEST_F(Wire, VoiceFollowsItsIdsIntoTheNextGenerationEvenWhenLate)
{
    agree();
    // 65'537 has id 1 in generation 1, then 65'535 comes late from generation 0. A wrongly guessed
    // generation means a wrong key, and no voice would come out.
    for (Serial serial : {30'000, 60'000, 65'537, 65'535, 65'536, 90'000})
        EXPECT_EQ(arrives(agreed, Voice, 0, serial, "voice"), "voice") << serial;
}

TEST_F(Wire, ABurstBeginsWithFiveResetHintsAndEndsWithAnEmptyFrame)
{
    agree();
    VoiceWriter voice;
    // Nine frames make eight packets: id and codec take 3 of 487 bytes, so 484 fits and 485 is
    // dropped. The dropped one still uses up voice id 7, which is why the empty frame has 8. The
    // frame after it begins a new burst.
    for (std::size_t size : {1, 1, 1, 1, 1, 1, 485, 0, 484})
        voice.send(client, {std::vector<std::uint8_t>(size, 'o')}, false);
    const std::vector<Sent> packets = take(Voice, agreed);
    std::vector<int> flags;
    for (const Sent& packet : packets)
        flags.push_back(packet.header.flags);
    ASSERT_THAT(flags, ElementsAre(0xc0, 0xc0, 0xc0, 0xc0, 0xc0, 0x80, 0x80, 0xc0));
    EXPECT_EQ(packets[0].payload, id(1) + "\4o");
    EXPECT_EQ(packets[6].payload, id(8) + "\4");
}

TEST_F(Wire, AWhisperToManyIsSplitWithRightCountsAndOneVoiceId)
{
    agree();
    WhisperTargets wanted, reached;
    for (std::uint16_t number = 1; number <= 300; ++number) {
        // 3 becomes 0x0000'0003'0000'0003, so a channel cut to 32 bits would show. The counts in a
        // packet are single bytes, too small for 300.
        wanted.channels.push_back(number * 0x1'0000'0001ull);
        wanted.clients.push_back(number);
    }
    VoiceWriter().send(client, {std::vector<std::uint8_t>(100, 'o'), wanted}, true);
    for (const Sent& packet : take(Whisper, agreed)) {
        Reader reader(packet.payload);
        EXPECT_EQ(reader.take(3), id(1) + "\4");
        int channels = reader.number<std::uint8_t>(), clients = reader.number<std::uint8_t>();
        while (channels-- > 0)
            reached.channels.push_back(reader.number<std::uint64_t>());
        while (clients-- > 0)
            reached.clients.push_back(reader.number<std::uint16_t>());
        EXPECT_EQ(reader.rest(), std::string(100, 'o'));
    }
    // Equal only if each target was reached once and in order, over all packets together.
    EXPECT_EQ(reached, wanted);
}

// The other side here is the bare cipher with the generation counted by hand.
TEST_F(Wire, IdsWrapWithoutAGapInBothDirections)
{
    agree();
    std::string payload;
    auto opens = [&](const std::string& datagram, Serial serial) {
        const Packet packet = read_packet(Direction::ToServer, datagram).value();
        return packet.header.id == static_cast<std::uint16_t>(serial) && agreed.open(packet, serial >> 16, payload);
    };
    // Goes past 65'535, where the id returns to 0 and the generation becomes 1. Each round settles
    // both commands, so exactly two datagrams leave: the client's command, then its
    // acknowledgement.
    for (Serial serial = 1; serial <= 70'100; ++serial) {
        const std::string line = std::to_string(serial);
        client.send_command(line);
        client.tick(now);
        arrives(agreed, Ack, 0, serial, id(serial));
        arrives(agreed, Command, flag::new_protocol, serial, line);
        ASSERT_TRUE(client.unacknowledged() == 0 && client.next_command().value().value() == line) << serial;
        ASSERT_TRUE(sent.size() == 2 && opens(sent[0], serial) && payload == line) << serial;
        ASSERT_TRUE(opens(sent[1], serial + 1) && payload == id(serial)) << serial; // the handshake's was the first
        sent.clear();
    }
}

} // namespace
} // namespace orvane_yorn::tests
