/*
 * Checks how the mirror of a server becomes the tree of nodes for the page. table() reads rows
 * from text in the form of the wire's commands, Server puts them into a Mirror, write() builds the
 * JSON text, and top_level() parses it and takes the nodes below the root. Sorting, client types
 * and channel families are also tested by direct calls. Many cases are broken on purpose: loops,
 * missing parents and oversized values must still give a bounded tree.
 */
#include "base/text.hpp"
#include "codec/codec.hpp"
#include "tree/client.hpp"
#include "tree/order.hpp"
#include "tree/tree.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tree {
namespace {

// "|" parts the rows, so "cid=1|cid=2" gives two, each kept under the value of `id_property`.
Table table(std::string_view id_property, std::string_view line)
{
    Table rows(id_property);
    for (const codec::ParsedCommand& item : codec::parse(line))
        rows.put(item.row);
    return rows;
}

// The user is client 1 in channel 1.
struct Server : Mirror {
    explicit Server(Table all_channels = Table("cid"), Table all_clients = Table("clid"),
                    Table of_server = Table("sgid"), Table of_channels = Table("cgid"))
    {
        channels = std::move(all_channels);
        clients = std::move(all_clients);
        server_groups = std::move(of_server);
        channel_groups = std::move(of_channels);
        server_uid = "S";
        // Icon ids are written as unsigned 32-bit numbers: -2 becomes 4294967296 - 2 = 4294967294.
        server_icon_id = -2;
        own_client_id = own_channel_id = 1;
    }

    // Built anew at each call, so a test may change the server in between and compare again.
    std::string write() const { return build({*this, "Name", activity, true, false, deafened}).text; }
    json top_level() const { return json::parse(write())[0]["children"]; }

    ActivityDecoder activity;
    bool deafened = false;
};

TEST(Tree, EveryNodeIsWrittenAsThePageExpectsIt)
{
    // The groups "9,6,,x" test three things: the empty entry is dropped, x stays in the list but
    // has no name or icon, and the icons come as Mod, Admin while the name has Admin, Mod.
    // namemode 1 puts a group before the name and 2 behind it. Client 2 has client_type 1 and
    // client 3 is in a channel that does not exist, so neither has a node.
    Server server{
        table(
            "cid",
            R"(cid=1 pid=0 cpid=5 channel_name=A"b channel_icon_id=-1 channel_flag_password=On channel_flag_default=1 )"
            "channel_needed_talk_power=10 channel_maxclients=1"),
        table("clid",
              R"(clid=1 cid=1 client_nickname=Kim client_servergroups=9,\s6,,x client_channel_group_id=5 )"
              R"(client_icon_id=7 client_talk_power=10 client_away=1 client_away_message=Lunch\s )"
              R"(client_output_muted=1 client_country=DE client_unique_identifier=k= client_meta_data=game )"
              "client_is_recording=1|clid=2 cid=1 client_type=1|clid=3 cid=99"),
        table("sgid", "sgid=6 name=Mod namemode=1 iconid=60 sortid=1|sgid=9 name=Admin namemode=1 iconid=90 sortid=2"),
        table("cgid", "cgid=5 name=Op namemode=2 iconid=50")};
    server.talkers = server.camera_live_clients = server.screen_live_clients = {1};
    server.activity = [](std::string_view data) { return json{{"name", data}}; };
    const json expected = json::parse(R"json([{
      "id": "server-root", "type": "server", "name": "Name", "parentId": null, "icon": "server",
      "meta": {"remoteIcon": {"iconId": 4294967294, "serverUniqueId": "S"},
               "trailingIcons": [{"iconId": 4294967294, "serverUniqueId": "S"}]},
      "children": [{
        "id": "ch-1", "type": "channel", "name": "A\"b", "parentId": "server-root", "icon": "channel",
        "flags": ["own-channel", "default", "password", "moderated", "full"],
        "meta": {"cid": "1", "parent": "0", "order": "0", "rawName": "A\"b", "displayName": "A\"b", "alignment": null,
                 "trailingIcons": [{"iconId": 4294967295, "serverUniqueId": "S"}]},
        "children": [{
          "id": "u-1", "type": "user", "name": "[Admin Mod] Kim [Op] (Lunch)", "parentId": "ch-1", "icon": "user",
          "flags": ["self", "can-talk", "talking", "away", "input-muted", "camera-live", "screen-live", "recording"],
          "meta": {"clid": 1, "cid": 1, "uid": "k=", "nickname": "Kim", "avatarHash": null,
                   "serverGroups": ["9", "6", "x"], "talkPower": 10, "neededTalkPower": 10, "isSelf": true,
                   "canTalk": true, "talking": true, "talkRequestMessage": null, "awayMessage": "Lunch ",
                   "country": "DE", "activity": {"name": "game"},
                   "trailingIcons": [{"iconId": 60, "serverUniqueId": "S", "title": "Mod"},
                                     {"iconId": 90, "serverUniqueId": "S", "title": "Admin"},
                                     {"iconId": 50, "serverUniqueId": "S", "title": "Op"},
                                     {"iconId": 7, "serverUniqueId": "S"}]}}]}]}])json");
    // Compared as text, so the order of the keys and the spacing count too. The away message keeps
    // its last space in "meta" but loses it in the name.
    EXPECT_EQ(server.write(), expected.dump());

    // An icon is named by its id together with its server, so without the server's id none is
    // written.
    server.server_uid = "";
    EXPECT_THAT(server.write(), testing::Not(testing::HasSubstr("iconId")));
}

TEST(Tree, SiblingsAreOrderedHoweverBrokenTheirChainIs)
{
    // id:follows[:name]
    const std::pair<std::string, std::string> cases[] = {
        {"3:2 1:0 2:1", "1 2 3"}, {"1:0 5:0 2:1", "1 2 5"}, {"1:0 2:1 3:1 4:3", "1 3 4 2"},
        {"4:3 1:0 3:9", "1 3 4"}, {"4:4 1:0", "1 4"},       {"7:9:beta 8:9:Alpha 9:8", "9 8 7"},
    };
    // In the third case 2 and 3 both follow 1: 3 comes first and brings its follower 4 along, then
    // 2. In the fourth, 3 follows a channel that is not there, and in the fifth 4 follows itself;
    // both still appear. In the last, 8 and 9 follow each other, so the chain has no start, yet
    // each id comes out once.
    for (const auto& [siblings, expected] : cases) {
        // A list, because the pointers in `given` must stay valid while rows are added.
        std::list<Row> rows;
        std::vector<const Row*> given;
        for (std::string_view sibling : split(siblings, ' ')) {
            const auto parts = split(sibling, ':');
            // Without a third part back() is the second: "3:2" is a channel named "2".
            given.push_back(&rows.emplace_back(Row{{"cid", std::string(parts[0])},
                                                   {"channel_order", std::string(parts[1])},
                                                   {"channel_name", std::string(parts.back())}}));
        }
        std::vector<std::string> ids;
        for (const Row* row : order_channels(given))
            ids.push_back(arg(*row, "cid"));
        EXPECT_EQ(join(ids, " "), expected) << siblings;
    }
}

TEST(Tree, SpacersAreKnownByTheirTag)
{
    const std::tuple<std::string, std::string, json> cases[] = {
        {"[spacer]", "", "left"},
        {"[cspacer1]Lobby", "Lobby", "center"},
        {"[*spacer]-]", "-]", "repetitive"},
        {"[rspacer]a", "a", "right"},
        {"[xspacer]a", "[xspacer]a", nullptr},
        {"[c]spacer", "[c]spacer", nullptr},
        {"[spacer", "[spacer", nullptr},
        {"[spacer]a pid=99", "[spacer]a", nullptr},
    };
    // The tag ends at the first "]", so "[*spacer]-]" shows "-]". An unknown letter, text outside
    // the brackets or a missing bracket leaves a plain channel.
    for (const auto& [name, shown, alignment] : cases) {
        // The name goes into the line as it is, so a case can add a property behind a space: with
        // pid=99 the channel is shown at the top for want of its parent, but is no spacer. It has
        // number 2 because channel 1 would carry the flag "own-channel".
        const json node = Server{table("cid", "cid=2 channel_name=" + name)}.top_level()[0];
        EXPECT_EQ(node["name"], shown);
        EXPECT_EQ(node["meta"]["alignment"], alignment) << name;
        EXPECT_EQ(node["flags"],
                  alignment.is_null() ? json::array() : json({"spacer", "align-" + std::string(alignment)}));
    }
}

TEST(Tree, AChannelIsFullByItsOwnLimitOrItsFamilys)
{
    // Channel 2 is empty; its child and grandchild hold a client each.
    const std::string inherits = " channel_flag_maxfamilyclients_inherited=1";
    // A family is a channel with all below it, so 2 and 3 count two clients and 4 counts one. The
    // children inherit the limit: 3 fills none, 2 fills channels 2 and 3, and 1 fills all three. A
    // channel said to be limited, but without a number, is full even when empty. In the last case
    // 2, 4 and 3 are each other's parents, so the search for a limit must end without one.
    const std::pair<std::string, int> cases[] = {
        {"channel_maxclients=-1", 0},
        {"channel_flag_maxclients_unlimited=0", 1},
        {"channel_flag_maxclients_unlimited=1 channel_maxclients=0", 0},
        {"channel_maxfamilyclients=3", 0},
        {"channel_maxfamilyclients=2", 2},
        {"channel_maxfamilyclients=1", 3},
        {"channel_maxfamilyclients=1 channel_flag_maxfamilyclients_unlimited=1", 0},
        {"pid=4" + inherits, 0},
    };
    for (const auto& [limits, full] : cases) {
        const std::string tree =
            Server{table("cid", "cid=2 " + limits + "|cid=3 pid=2" + inherits + "|cid=4 pid=3" + inherits),
                   table("clid", "clid=2 cid=3|clid=3 cid=4")}
                .write();
        // Each "full" loses one letter, so the difference in length is the number of full
        // channels.
        EXPECT_EQ(tree.size() - replace_all(tree, "full", "ful").size(), std::size_t(full)) << limits;
    }
}

TEST(Tree, ClientsAreSortedAndOnlyThoseWhoAreHeardAreLit)
{
    Server server{table("cid", "cid=1 channel_needed_talk_power=5|cid=2 channel_order=1"),
                  table("clid",
                        "clid=2 cid=1 client_nickname=Bob client_is_talker=1|clid=3 cid=1 client_nickname=anna"
                        "|clid=4 cid=1 client_nickname=Zed client_talk_power=5 client_output_muted=1"
                        "|clid=5 cid=1 client_nickname=bob client_playlist_id=3|clid=6 cid=2 client_nickname=Far")};
    // All five are said to be talking, so what is lit below depends on the other rules alone.
    server.talkers = {2, 3, 4, 5, 6};
    // Names in the order of the tree, with a star behind those shown as talking.
    auto lit = [&] {
        std::string names;
        for (const json& channel : server.top_level())
            for (const json& client : channel["children"])
                names += std::string(client["name"]) + (client["meta"]["talking"] ? "* " : " ");
        return names;
    };
    // Zed comes first because 5 is the talk power the channel needs; the others follow by name,
    // whatever the case. Zed is muted and anna may not talk, so neither is lit. Bob is a talker
    // and bob has a playlist, which lights them without talk power. Far talks in a channel the
    // user is not in.
    EXPECT_EQ(lit(), "Zed anna Bob* bob* Far ");
    // Who hears nothing sees nobody lit.
    server.deafened = true;
    EXPECT_EQ(lit(), "Zed anna Bob bob Far ");
}

TEST(Tree, MusicBotsAreRecognised)
{
    // 4 is a music bot known by its playlist or version. Playlist 0 does not count, nor does
    // "musical", which merely begins like "music". An exact type of 0 leaves the version to
    // decide, 5 is taken as it is, 2 becomes 0, and a client_type of 1 goes before the exact type.
    const std::pair<std::string, int> cases[] = {
        {"client_playlist_id=0 client_version=musical", 0},
        {"client_version=MUSIC-1.2", 4},
        {"client_version=MyMusicBot client_type_exact=0", 4},
        {"client_type_exact=5", 5},
        {"client_type_exact=5 client_type=1", 1},
        {"client_type_exact=2", 0},
    };
    for (const auto& [row, type] : cases)
        EXPECT_EQ(Client(codec::parse(row)[0].row).type, type) << row;
}

TEST(Tree, LoopsAndAbyssesEndAtTheTopLevel)
{
    const json loop = Server{table("cid", "cid=1 pid=2|cid=2 pid=1|cid=3 pid=3")}.top_level();
    // 3 is its own parent and is moved to the top. The loop of 1 and 2 is cut once, so 1 is at the
    // top with 2 below it.
    EXPECT_EQ(loop[0]["id"], "ch-3");
    EXPECT_EQ(loop[1]["children"][0]["id"], "ch-2");
    EXPECT_EQ(loop.size(), 2u);

    Server deep;
    for (int id = 1; id <= 1000; ++id)
        deep.channels.put({{"cid", std::to_string(id)}, {"pid", std::to_string(id - 1)}});
    // A chain of 1000, each below the one before, comes out as 10 pieces, on average 100 levels
    // deep. This keeps the nesting of the JSON bounded.
    EXPECT_EQ(deep.top_level().size(), 10u);
    // Channels 11 to 1000 are 990, with 11 itself among them: the family is not cut where the tree
    // is.
    EXPECT_EQ(channel_family(deep.channels, 11).size(), 990u);
}

TEST(Tree, ItsSizeIsBounded)
{
    Server server{table("cid", "cid=1")};
    // An icon repeats this id of 1 MiB. With one for each of 100 clients the text would pass 100
    // MiB, far above the 20 allowed.
    server.server_uid = std::string(1 << 20, 'S');
    for (int id = 1; id <= 100; ++id)
        server.clients.put({{"clid", std::to_string(id)}, {"cid", "1"}, {"client_icon_id", "1"}});
    const std::string tree = server.write();
    EXPECT_LT(tree.size(), 20u << 20);
    // "type" is the root's last key, so the text was brought to its proper end and not just cut
    // off.
    EXPECT_THAT(tree, testing::EndsWith(R"("type":"server"}])"));
}

} // namespace
} // namespace orvane_yorn::tree
