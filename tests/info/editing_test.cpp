/*
 * Tests the editors for channels and servers and the moving of channels, from the form to the
 * command and back to what is shown. Most tests put the server's reply into lines and outcomes,
 * send a request, and compare the commands and the tab's data. ChannelMoves uses a server with a
 * channel tree of its own instead, because there the order after several moves counts. Channel and
 * server edits treat the same result code differently.
 */
#include "features/info/state.hpp"
#include "identity/identity.hpp"
#include "info/fixture.hpp"
#include "protocol/escape.hpp"
#include "standin/direct.hpp"

namespace orvane_yorn::tests {
namespace {

TEST_F(Info, TheChannelEditorGetsFreshValuesOrTheLastThatWereKnown)
{
    // The new channel follows channel 2, so the siblings have one before and one after the edited
    // channel, which isn't listed itself.
    say("notifychannelcreated cid=4 cpid=0 channel_order=2 channel_name=Last");
    // Icon -2 comes out as its unsigned 32-bit value, 4294967296 - 2 = 4294967294. The unencrypted
    // flag is turned round, so 0 gives encrypted true.
    lines["channelinfo"] = {"channel_topic=Fun channel_icon_id=-2 channel_flag_semi_permanent=1 "
                            "channel_codec_is_unencrypted=0 channel_flag_maxfamilyclients_inherited=1"};
    lines["channelpermlist"] = {
        "notifychannelpermlist permsid=i_channel_needed_join_power permvalue=20|permsid=x permvalue=1"};
    lines["channelgetdescription"] = {"channel_description=Text"};
    // Result 1281 doesn't make the request fail. The join power of 20 is kept, and a power that
    // wasn't listed, such as directoryCreate, is 0.
    outcomes["channelpermlist"] = "id=1281 msg=nothing";
    // A bare id asks the server for fresh values. An object with channelId gives the known ones
    // without any command, as the second request shows.
    const json fresh = rig.get("connection:get-channel-edit-details", "ch-2");
    expect_members(fresh, R"({"name": "Games", "topic": "Fun", "description": "Text", "iconId": 4294967294,
        "channelType": "semi-permanent", "orderAfterChannelId": "ch-1", "encrypted": true, "deleteDelay": 60,
        "maxClients": "unlimited", "maxFamilyClients": "inherited",
        "siblings": [{"channelId": "ch-1", "name": "Lobby"}, {"channelId": "ch-4", "name": "Last"}]})");
    expect_members(fresh["neededPowers"], R"({"join": 20, "directoryCreate": 0})");
    // With this option the server names the permissions, and the powers are looked up by name.
    EXPECT_TRUE(rig.server().asked("channelpermlist").at(0).row.contains("-permsid"));

    all_sent();
    EXPECT_EQ(rig.get("connection:get-channel-edit-details", {{"channelId", "ch-2"}}), fresh);
    EXPECT_THAT(all_sent(), IsEmpty());
    // With all three commands refused the last known values are given. Channel 9 has none, so
    // there the refusal comes through.
    outcomes = {{"channelinfo", denied}, {"channelpermlist", denied}, {"channelgetdescription", denied}};
    EXPECT_EQ(rig.get("connection:get-channel-edit-details", "ch-2"), fresh);
    EXPECT_EQ(rig.error_of("connection:get-channel-edit-details", "ch-9"), "denied");
}

TEST_F(Info, AChannelEditSendsWhatTheFormHolds)
{
    // Each form is paired with the properties it must send. Members of the wrong type are left
    // out: "25" and "true" as texts send nothing, while 25 and true do. A codec of null and an
    // isDefault of false send nothing either. An empty topic is sent to clear it, an empty
    // password also takes back its flag, and an empty orderAfterChannelId becomes order 0, the
    // first place.
    const std::pair<const char*, std::string> cases[] = {
        {R"({"name": "N", "topic": "", "iconId": 5, "codec": null})", "channel_name=N channel_topic channel_icon_id=5"},
        {R"({"password": "a"})",
         "channel_password=" + protocol::escape_cmd(identity::hash_password("a")) + " channel_flag_password=1"},
        {R"({"password": ""})", "channel_password channel_flag_password=0"},
        {R"({"channelType": "temporary", "isDefault": false, "maxClients": "25", "encrypted": "true"})",
         "channel_flag_permanent=0 channel_flag_semi_permanent=0"},
        {R"({"isDefault": true, "orderAfterChannelId": "", "encrypted": true})",
         "channel_flag_default=1 channel_order=0 channel_codec_is_unencrypted=0"},
        {R"({"maxClients": 25, "maxFamilyClients": "inherited"})",
         "channel_flag_maxclients_unlimited=0 channel_maxclients=25 channel_flag_maxfamilyclients_inherited=1 "
         "channel_flag_maxfamilyclients_unlimited=0 channel_maxfamilyclients=-1"},
    };
    // For a channel, 1283 counts as success: the values are taken over, logged and announced.
    outcomes["channeledit"] = "id=1283 msg=same";
    for (const auto& [members, properties] : cases) {
        json form = json::parse(members);
        form["channelId"] = "ch-2";
        rig.get("connection:edit-channel", form);
        EXPECT_THAT(all_sent(), ElementsAre("channeledit cid=2 " + properties));
    }
    // The tree shows two of the edits together: the name N, and order 0, which put the channel
    // before Lobby.
    EXPECT_EQ(shown_tree(), "N(Chess(Lee)) Lobby(Kim Me)");
    EXPECT_FALSE(tab->channels[2].contains("channel_password"));
    EXPECT_EQ(cues().back(), "channel.edited.self");
    EXPECT_EQ(log().back(), "Channel updated");

    // Both texts hash to nothing. Sent on, they would remove the password instead of setting one,
    // so the form is refused before any command.
    for (const char* useless : {" ", "optional"})
        EXPECT_NE(rig.error_of("connection:edit-channel", {{"channelId", "ch-2"}, {"password", useless}}), "");
    EXPECT_THAT(all_sent(), IsEmpty());
}

TEST_F(Info, ARefusedEditChangesNothingAndRefusedPowersAreNamed)
{
    // The power 75.9 is cut to 75, and "1" is a text, so view is left out.
    const json form = json::parse(R"({"channelId": "ch-2", "name": "N", "neededPowers":
        {"join": 75.9, "view": "1", "subscribe": 1, "modify": 1, "delete": 1, "upload": 1}})");
    outcomes = {{"channeledit", denied}, {"channeladdperm", denied}};
    EXPECT_EQ(rig.error_of("connection:edit-channel", form), "denied");
    // The one command is the edit itself; after its refusal no power is tried.
    EXPECT_EQ(all_sent().size(), 1u);
    EXPECT_EQ(arg(tab->channels[2], "channel_name"), "Games");

    outcomes.erase("channeledit");
    EXPECT_EQ(rig.error_of("connection:edit-channel", form),
              "Channel saved, but not all needed powers:\ni_channel_needed_join_power: denied\n"
              "i_channel_needed_subscribe_power: denied\ni_channel_needed_modify_power: denied\n"
              "i_channel_needed_delete_power: denied");
    const Texts commands = all_sent();
    // The edit is followed by one command for each of the five powers given as numbers. A refusal
    // doesn't stop the rest, and the message names four of them.
    ASSERT_EQ(commands.size(), 6u);
    EXPECT_EQ(commands[1],
              "channeladdperm cid=2 permsid=i_channel_needed_join_power permvalue=75 permnegated=0 permskip=0");
    // The channel was saved, but with powers missing no cue for success is played.
    EXPECT_THAT(cues(), IsEmpty());
}

TEST_F(Info, ANewChannelGetsItsPowersEvenWhileAnotherIsCreated)
{
    // Two channels appear while the command runs. Only the one with invokerid=1, the user's own
    // id, is the new one, so the powers go to 9 and not to 8.
    lines["channelcreate"] = {"notifychannelcreated cid=8 invokerid=2 channel_name=Theirs",
                              "notifychannelcreated cid=9 invokerid=1 channel_name=Mine"};
    rig.get("connection:create-channel",
            {{"name", "Mine"}, {"parentChannelId", "ch-2"}, {"neededPowers", {{"join", 0}, {"view", 5}}}});
    // Only view is sent, since a join power of 0 needs no command. Both new channels are
    // subscribed to.
    EXPECT_THAT(all_sent(),
                ElementsAre("channelcreate cpid=2 channel_name=Mine", "channelsubscribe cid=8",
                            HasSubstr("cid=9 permsid=i_channel_needed_view_power permvalue=5"),
                            "channelsubscribe cid=9"));
    // The object form asks no server, so the 5 comes from what was stored after the command.
    EXPECT_EQ(rig.get("connection:get-channel-edit-details", {{"channelId", "ch-9"}})["neededPowers"]["view"], 5);
}

TEST_F(Info, TheServerEditorAsksOnceAndShowsWhatWasSaved)
{
    outcomes["servergetvariables"] = denied; // what is usual doesn't pass for its settings
    EXPECT_EQ(rig.error_of("connection:get-editable-server-properties"), "denied");
    outcomes.clear();
    // The values are chosen for their conversion. The empty tick value gives the default 25, and
    // log_client, which is missing, gives true. Icon -1 becomes 4294967295, the largest 64-bit
    // quota becomes -1, and -17.000 becomes -17. The word "true" doesn't switch the web list on.
    lines["servergetvariables"] = {
        "notifyserverupdated virtualserver_antiflood_points_tick_reduce virtualserver_icon_id=-1 "
        "virtualserver_upload_quota=18446744073709551615 virtualserver_log_query=0 "
        "virtualserver_priority_speaker_dimm_modificator=-17.000 virtualserver_weblist_enabled=true"};
    const json record = rig.get("connection:get-editable-server-properties");
    // The record has a fixed set of members, whether or not the server has sent them all.
    EXPECT_EQ(record.size(), 42u);
    expect_members(record, R"({"virtualserver_name": "One", "virtualserver_icon_id": 4294967295,
        "virtualserver_upload_quota": -1, "virtualserver_log_query": false, "virtualserver_log_client": true,
        "virtualserver_antiflood_points_tick_reduce": 25, "virtualserver_weblist_enabled": false,
        "virtualserver_priority_speaker_dimm_modificator": -17})");

    // The list, the names "a b" and "|", return_code and the unique identifier must not get into
    // the command. Numbers are written without an exponent: half stays 0.0000005, and huge,
    // rounded to a double, becomes 18446744073709552000. Icon -1 is sent as 4294967295.
    const json form = json::parse(R"({"virtualserver_password": "secret", "virtualserver_name": "Two", "on": true,
        "virtualserver_icon_id": -1, "huge": 18446744073709551615, "half": 0.0000005, "list": [], "a b": 1, "|": 1,
        "return_code": "x", "virtualserver_unique_identifier": "x", "virtualserver_welcomemessage": ""})");
    // Unlike in a channel edit, 1283 is an error here, and the record stays as it was.
    outcomes["serveredit"] = "id=1283 msg=same";
    EXPECT_EQ(rig.error_of("connection:edit-server", form), "The server could not be edited: same");
    EXPECT_EQ(rig.get("connection:get-editable-server-properties"), record);
    outcomes.clear();
    all_sent();
    rig.get("connection:edit-server", form);
    expect_members(rig.get("connection:get-editable-server-properties"),
                   R"({"virtualserver_name": "Two", "virtualserver_password": ""})");
    // The new record was shown without another servergetvariables, so the saved values went into
    // what is already known.
    EXPECT_THAT(all_sent(),
                ElementsAre("serveredit half=0.0000005 huge=18446744073709552000 on=1 virtualserver_icon_id=4294967295 "
                            "virtualserver_name=Two virtualserver_welcomemessage virtualserver_password=secret"));
    EXPECT_EQ(last("connection:on-connections-changed")["connections"][0]["label"], "Two");
    // The password is sent but not kept, and the editor shows it empty.
    EXPECT_FALSE(tab->part<features::info::TabInfo>().variables.contains("virtualserver_password"));
    // A single "-" removes the password. An empty one means no change, so the form below, which
    // has only that and the tab's address, holds nothing to save.
    rig.get("connection:edit-server", {{"virtualserver_password", "-"}});
    EXPECT_EQ(sent(), "serveredit virtualserver_password");
    const json nothing = {{"connectionId", tab->id}, {"visit", tab->visit}, {"virtualserver_password", ""}};
    EXPECT_EQ(rig.error_of("connection:edit-server", nothing), "There are no server settings to save");
}

// With a server that really moves them, and that refuses a place which doesn't exist.
struct ChannelMoves : std::tuple<standin::World>, Session {
    // The world is a base listed before Session, so it exists before the session is set up and
    // outlives it. A member would be made after Session and destroyed before it.
    ChannelMoves()
        : Session([this](orvane_yorn::Setup& setup) {
            setup.dial = [this](App&) { return standin::dial_directly(world()); };
        })
    {
    }
    standin::World& world() { return std::get<0>(*this); }
};

TEST_F(ChannelMoves, ASelectionArrivesAsOneBlock)
{
    for (const char* name : {"B", "C", "D"})
        world().add_channel(name);
    // E is made inside channel 2, which is B, and gets the id 5.
    world().add_channel("E", 2);
    dial();
    // The steps build on each other. In the first, the channel named twice moves once, the user's
    // id is skipped and the order of the selection is kept. In the second, E stays inside B, which
    // is selected too. The last moves into E: B can't go into its own child nor E into itself, so
    // only C moves.
    const std::tuple<Texts, const char*, const char*, const char*> steps[] = {
        {{"ch-4", "ch-3", "ch-4", "u-1"}, "after", "ch-1", "Lobby(Me) D C B(E)"},
        {{"ch-5", "ch-2"}, "before", "ch-3", "Lobby(Me) D B(E) C"},
        {{"ch-2", "ch-4"}, "before", "ch-3", "Lobby(Me) B(E) D C"},
        {{"ch-2", "ch-3", "ch-5"}, "", "ch-5", "Lobby(Me) B(E(C)) D"},
    };
    for (const auto& [selection, mode, target, tree] : steps) {
        shown_tree();
        rig.get("connection:move-channels", {{"channelIds", selection}, {"mode", mode}, {"targetChannelId", target}});
        EXPECT_EQ(shown_tree(), tree);
    }
    EXPECT_EQ(rig.error_of("connection:move-channels", {{"targetChannelId", "ch-9"}}), "Target channel not found");
}

TEST_F(Info, MovesEndAtTheFirstRefusalAlsoWhereParentsFormACircle)
{
    // Channel 3 lies in 2, and now 2 lies in 3. A walk up the parents would not end by itself.
    tab->channels.merge({{"cid", "2"}, {"pid", "3"}});
    outcomes["channelmove"] = denied;
    EXPECT_EQ(rig.error_of("connection:move-channels", {{"channelIds", {"ch-2", "ch-7"}}, {"targetChannelId", "ch-1"}}),
              "denied");
    // Only the first channel was tried; its refusal ends the whole request.
    EXPECT_THAT(all_sent(), ElementsAre("channelmove cid=2 cpid=1 order=0"));
}

} // namespace
} // namespace orvane_yorn::tests
