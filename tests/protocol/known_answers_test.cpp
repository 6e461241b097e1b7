/*
 * Holds the packet cipher, the puzzle solver and the licence key chain to stored answers, in hex
 * or base64, loaded through known_answers. Packets are sealed and compared byte for byte, then
 * read back and opened with the same cipher. Damaged, shortened, padded or wrongly numbered
 * packets must be refused without spoiling that cipher. The licence test walks from the root key
 * through the blocks to the product both sides reach, then to the MAC put on an unencrypted ping.
 */
#include "protocol/bytes.hpp"
#include "protocol/cipher.hpp"
#include "protocol/init.hpp"
#include "protocol/licence.hpp"
#include "support/vectors.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace protocol;

// A direction other than "toServer" counts as coming from the server, and a missing clientId
// becomes 0.
Header header_of(const json& packet)
{
    return {packet["direction"] == "toServer" ? Direction::ToServer : Direction::FromServer, packet["type"],
            packet["flags"], packet["id"], packet.value<std::uint16_t>("clientId", 0)};
}

// True when the datagram both parses and opens. The && stops before an empty packet is
// dereferenced, so datagrams too short to parse can be passed in.
bool opens(Cipher& cipher, Direction direction, std::string_view datagram, std::uint32_t generation)
{
    std::string payload;
    const std::optional<Packet> packet = read_packet(direction, datagram);
    return packet && cipher.open(*packet, generation, payload);
}

struct Packets : testing::Test {
    Cipher& cipher_for(const json& packet)
    {
        const std::string name = packet["keys"];
        // try_emplace leaves an existing cipher in place, so packets naming the same keys share
        // one. References into a std::map survive later insertions, so the returned one stays
        // valid as more ciphers are added.
        return ciphers.try_emplace(name, name == "first" ? "" : unhex(known["sharedIvs"][name])).first->second;
    }

    const json known = known_answers("packets");
    std::map<std::string, Cipher> ciphers; // kept, as a connection keeps its own
};

TEST_F(Packets, AreSealedAndOpenedAsKnown)
{
    for (const char* kind : {"encrypted", "unencrypted"}) {
        for (const json& one : known[kind]) {
            SCOPED_TRACE(one["name"]);
            Cipher& cipher = cipher_for(one);
            const Header header = header_of(one);
            const std::uint32_t generation = one.value("generation", 0u);
            std::string datagram, payload;
            cipher.seal(header, generation, unhex(one["payload"]), datagram);
            EXPECT_EQ(datagram, unhex(one["packet"]));

            const Packet packet = read_packet(header.direction, datagram).value();
            EXPECT_EQ(packet.header, header);
            EXPECT_TRUE(cipher.open(packet, generation, payload));
            EXPECT_EQ(payload, unhex(one["payload"]));
            // Vectors with a "key" also pin the key and nonce derived for this header and
            // generation. The others expect the fixed MAC shared by all packets under that name.
            if (one.contains("key")) {
                EXPECT_EQ(as_text(cipher.key_of(header, generation).key), unhex(one["key"]));
                EXPECT_EQ(as_text(cipher.key_of(header, generation).nonce), unhex(one["nonce"]));
            } else {
                EXPECT_EQ(packet.mac, unhex(known["sharedMacs"][one["keys"].get<std::string>()]));
            }
        }
    }
}

TEST_F(Packets, AnyChangedBitOrSizeIsRefusedAndLeavesNoTrace)
{
    const json& one = known["encrypted"][1];
    Cipher& cipher = cipher_for(one);
    const std::string datagram = unhex(one["packet"]);
    // Bit 19, for instance, is mask 1 << 3 in byte 2. The same counter cuts the datagram to bit /
    // 8 bytes, so lengths from 0 up to one byte short are tried, eight times each.
    for (std::size_t bit = 0; bit < 8 * datagram.size(); ++bit) {
        std::string changed = datagram;
        changed[bit / 8] ^= static_cast<char>(1 << bit % 8);
        EXPECT_FALSE(opens(cipher, Direction::FromServer, changed, 0)) << bit;
        EXPECT_FALSE(opens(cipher, Direction::FromServer, datagram.substr(0, bit / 8), 0)) << bit / 8;
    }
    // The bytes are intact here, but the generation differs from the one they were sealed under.
    EXPECT_FALSE(opens(cipher, Direction::FromServer, datagram, 1));
    // Padded with zeros to 501 bytes, it must already fail in read_packet, before a key is
    // involved.
    EXPECT_FALSE(read_packet(Direction::FromServer, datagram + std::string(501 - datagram.size(), 0)));
    // Same cipher as in all the failures above: had one of them changed its state, the genuine
    // packet could fail now.
    EXPECT_TRUE(opens(cipher, Direction::FromServer, datagram, 0));
}

TEST(Puzzles, AreSolvedRefusedOrStopped)
{
    const json known = known_answers("handshake");
    auto puzzle = [](const json& one) { return Puzzle{unhex(one["x"]), unhex(one["n"]), one["level"]}; };
    for (const json& one : known["puzzles"])
        EXPECT_EQ(solve(puzzle(one)), unhex(one["y"])) << one["name"];
    for (const json& one : known["puzzlesToRefuse"])
        EXPECT_FALSE(solve(puzzle(one))) << one["name"];
    const std::stop_source stopped;
    // Stopped before solving starts, on a puzzle solved above, so an empty result can come from
    // the stop alone.
    stopped.request_stop();
    EXPECT_FALSE(solve(puzzle(known["puzzles"][0]), stopped.get_token()));
}

TEST(Licences, LeadToTheKnownKeyStepByStep)
{
    const json known = known_answers("handshake"), newer = known["newer"];
    const std::string root = unhex(newer["rootKey"]);
    EXPECT_EQ(point_of(unhex(newer["rootSecret"])), root);
    const std::vector<LicenceBlock> blocks = read_licence(unbase64(newer["l"])).value();
    // Fatal on a mismatch, because the loop uses one index for both lists.
    ASSERT_EQ(blocks.size(), newer["blocks"].size());
    for (std::size_t at = 0; at < blocks.size(); ++at) {
        const json& block = newer["blocks"][at];
        // The key is compared with bytes 1 to 32 of the block, skipping the byte in front.
        EXPECT_THAT(blocks[at],
                    testing::FieldsAre(unhex(block["bytes"]).substr(1, 32), block["notBefore"].get<std::int64_t>(),
                                       block["notAfter"].get<std::int64_t>(), unhex(block["scalar"])));
        // Walks the first at + 1 blocks from the root, so at 2 covers blocks 0, 1 and 2. A wrong
        // step shows at its own block instead of only in the final point.
        EXPECT_EQ(walk_licence({blocks.begin(), blocks.begin() + at + 1}, root).value(), unhex(block["pointSoFar"]));
    }
    // Each side multiplies its own secret by the other's public point, and both must reach the
    // same product.
    EXPECT_EQ(multiply(unhex(newer["clientSecret"]), unhex(newer["serverKey"])), unhex(newer["productPoint"]));
    EXPECT_EQ(multiply(unhex(newer["serverSecret"]), unbase64(newer["ek"])), unhex(newer["productPoint"]));
    // With the built-in root key there is no known point to compare, so it is enough that the walk
    // succeeds.
    EXPECT_TRUE(walk_licence(blocks, *from_hex(usual_root_key)));

    for (const char* way : {"older", "newer"}) {
        std::string ping;
        // The MAC is read from the front of a sealed ping, as the first mac_size bytes.
        Cipher(unhex(known[way]["sharedIv"]))
            .seal({Direction::ToServer, PacketType::Ping, flag::unencrypted}, 0, "", ping);
        EXPECT_EQ(ping.substr(0, mac_size), unhex(known[way]["sharedMac"]));
    }
}

TEST(Licences, WithoutBlocksOrWithAbsurdlyManyAreRefused)
{
    const std::string block = unhex(known_answers("handshake")["newer"]["blocks"][2]["bytes"]);
    // One leading byte and no block is refused; the same byte followed by a hundred copies of a
    // well-formed block is refused too.
    std::string licence = "\1";
    EXPECT_FALSE(read_licence(licence));
    for (int count = 0; count < 100; ++count)
        licence += block;
    EXPECT_FALSE(read_licence(licence));
}

} // namespace
} // namespace orvane_yorn::tests
