/*
 * Checks the text layer of the server's protocol: escaping and unescaping, splitting a line into
 * named rows, and the limits on what one line may grow into. Through parsed() the rows become
 * plain pairs, so that whole results can be compared at once.
 */
#include "codec/codec.hpp"
#include "protocol/escape.hpp"

#include <gtest/gtest.h>

namespace orvane_yorn::codec {
namespace {

using Named = std::vector<std::pair<std::string, Row>>;

Named parsed(std::string_view line)
{
    Named rows;
    for (const auto& [name, row] : parse(line))
        rows.emplace_back(name, row);
    return rows;
}

TEST(Codec, UnescapingIsTheInverseOfEscaping)
{
    EXPECT_EQ(protocol::escape_cmd("\\/ |\a\b\t\n\v\f\r=ä"), R"(\\\/\s\p\a\b\t\n\v\f\r=ä)");
    // Starts with a literal \s, which must come back as two characters and not as a space.
    std::string all_bytes = "\\s";
    for (int byte = 0; byte < 256; ++byte)
        all_bytes += char(byte);
    EXPECT_EQ(unescape(protocol::escape_cmd(all_bytes)), all_bytes);
    EXPECT_EQ(unescape(R"(\x\s\)"), R"(\x \)");
}

TEST(Codec, ReadsRowsAndTheirProperties)
{
    // A first word with an equals sign is both the name and the first property; bytes that are no
    // UTF-8 become U+FFFD.
    const std::pair<std::string, Named> cases[] = {
        {"", {}},
        {"channellistfinished", {{"channellistfinished", {}}}},
        {"note a=1  bare a=x=\\p|b=2\n\r", {{"note", {{"a", "x=|"}, {"bare", ""}}}, {"note", {{"b", "2"}}}}},
        {"cldbid=5|cldbid=6", {{"cldbid=5", {{"cldbid", "5"}}}, {"cldbid=5", {{"cldbid", "6"}}}}},
        {"note msg=a\xff", {{"note", {{"msg", "a\uFFFD"}}}}},
    };
    for (const auto& [line, rows] : cases)
        EXPECT_EQ(parsed(line), rows) << line;
}

TEST(Codec, ClientsThatMoveTogetherShareWhereAndWhy)
{
    const auto moved = parse("notifyclientmoved ctid=2 reasonid=1 invokername=Ann clid=7 client_away=1|clid=8 ctid=3");
    EXPECT_EQ(moved.at(1).row, (Row{{"clid", "8"}, {"ctid", "3"}, {"reasonid", "1"}, {"invokername", "Ann"}}));
    // Other notifications share nothing: the second row gets no reasonid.
    EXPECT_EQ(parse("notifychanneledited reasonid=1 cid=7|cid=8").at(1).row, (Row{{"cid", "8"}}));
}

TEST(Codec, ALineCannotBlowItselfUp)
{
    const std::string long_text(100'000, 'x'), many_rows(1000, '|');
    // Copied into each of 1001 rows, the 100'000 characters would come to about 100 MB, so the
    // whole line gives nothing.
    EXPECT_TRUE(parse("a=" + long_text + many_rows).empty());
    EXPECT_TRUE(parse("notifyclientmoved reasonmsg=" + long_text + many_rows).empty());
    EXPECT_TRUE(parse("note " + std::string(1'000'000, '|')).empty());
    EXPECT_EQ(parse("note a=" + long_text + many_rows).size(), 1001u);
}

} // namespace
} // namespace orvane_yorn::codec
