/*
 * Checks compression against stored pairs in both directions, requires malformed input to be
 * refused, and sends generated texts through compress and decompress to see that they come back.
 */
#include "qlz/qlz.hpp"

#include "support/vectors.hpp"

#include <gmock/gmock.h>
#include <random>

namespace orvane_yorn::tests {
namespace {

constexpr std::size_t plenty = 1 << 20;

TEST(Compression, GivesTheKnownBytesInBothDirections)
{
    const json known = known_answers("quicklz");
    for (const json& pair : known["pairs"]) {
        const std::string plain = unbase64(pair["plain"]), packed = unbase64(pair["compressed"]);
        EXPECT_TRUE(qlz::decompress(packed, plain.size()).value() == plain) << pair["name"];
        EXPECT_TRUE(qlz::compress(plain) == packed) << pair["name"];
        // The second argument caps the output: the exact size passes above, one byte less must
        // fail.
        EXPECT_FALSE(qlz::decompress(packed, plain.size() - 1)) << pair["name"];
    }
}

TEST(Compression, MalformedDataIsRefused)
{
    const json known = known_answers("quicklz");
    for (const json& bad : known["mustBeRefused"])
        EXPECT_FALSE(qlz::decompress(unbase64(bad["compressed"]), plenty)) << bad["name"];
}

// Few letters give the overlapping copies and short runs in which the two tables could drift apart.
TEST(Compression, TextsOfFewLettersComeBack)
{
    // A fixed seed, so a failing round can be repeated.
    std::mt19937 dice(1);
    for (int round = 0; round < 1500; ++round) {
        std::string plain;
        // Round 308 builds at least 8 letters from runs of 1 to 3; the last run may overshoot the
        // target.
        while (plain.size() < static_cast<std::size_t>(round % 300))
            plain.append(1 + dice() % (1 + round % 9), static_cast<char>('a' + dice() % 3));
        ASSERT_TRUE(qlz::decompress(qlz::compress(plain), plenty).value() == plain) << plain;
    }
}

} // namespace
} // namespace orvane_yorn::tests
