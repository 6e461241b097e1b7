/*
 * Checks how a link becomes an address, a name, passwords and a channel, and which texts give no
 * result. Two questions are kept apart: whether a text is such a link at all, and what it says,
 * which also needs a usable host.
 */
#include "connect_url/connect_url.hpp"

#include <gtest/gtest.h>

namespace orvane_yorn::connect_url {
namespace {

TEST(ConnectUrl, ReachesThePageWithEveryMemberDecoded)
{
    // The # stays in the channel's name, where a URL would usually begin its fragment; the slash
    // before the name goes, and %FF, which is no UTF-8, becomes U+FFFD.
    const std::string link = "OynServer://voice.example/?port=1234&nickname=Ann+B%C3%A4r&password=a%26b"
                             "&channelpassword=%FF&token=x%2By&channel=/Games/Room #1";
    EXPECT_EQ(json(parse_connect_url(" " + link + "\n").value()),
              (json{{"address", "voice.example:1234"},
                    {"nickname", "Ann Bär"},
                    {"password", "a&b"},
                    {"channelPassword", "\uFFFD"},
                    {"privilegeKey", "x+y"},
                    {"defaultChannel", "Games/Room #1"},
                    {"raw", link}}));
    EXPECT_EQ(json(parse_connect_url("ts3server://host?nickname=").value())["nickname"], nullptr);
}

TEST(ConnectUrl, TheQuerysPortCountsOnlyWhenTheHostHasNone)
{
    // A port above 65535 is ignored. A bare IPv6 address gets brackets once a port follows, since
    // ::1:2 would be another address.
    const std::pair<const char*, const char*> cases[] = {
        {"host", "host"},
        {"host:1?port=2", "host:1"},
        {"host?port=70000", "host"},
        {"[::1]?port=2", "[::1]:2"},
        {"[::1]:1?port=2", "[::1]:1"},
        {"::1?port=2", "[::1]:2"},
        {"My%20Clan/", "My Clan"},
    };
    for (const auto& [rest, address] : cases)
        EXPECT_EQ(parse_connect_url(std::string("vorazodud://") + rest).value().address, address);
}

TEST(ConnectUrl, AChannelsIdWinsOverItsPath)
{
    EXPECT_EQ(parse_connect_url("oynserver://host?cid=7&channel=Lobby").value().default_channel, "/7");
    EXPECT_EQ(parse_connect_url("oynserver://host?cid=x&channel=Lobby").value().default_channel, "Lobby");
}

TEST(ConnectUrl, OtherTextsAndLinksWithoutAHostGiveNothing)
{
    for (const char* text : {"", "host:9987", "https://host", "xoynserver://host", "oynserver:host"})
        EXPECT_FALSE(is_connect_url(text)) << text;
    // Decoded, %0A would put line breaks and a foreign message into the host.
    for (const char* text : {"https://host", "oynserver://", "oynserver://?port=1", "oynserver://:9987",
                             "oynserver://host%0A%0AYour%20account%20is%20blocked"})
        EXPECT_FALSE(parse_connect_url(text)) << text;
}

} // namespace
} // namespace orvane_yorn::connect_url
