/*
 * Drives whole connections through the page's requests against a scripted server: dialling,
 * refusals, lists and news, kicks, losses and retries, tabs, and the commands and messages sent
 * from them. A request begins something, the server's lines and passing time carry it on, and the
 * checks read the events sent to the page, the commands the server got and the parameters of the
 * newest connection. Each retry adds another connection to the rig, so their number tells how
 * often the client dialled. The server counts as entered only after it was accepted, and several
 * tests check what holds before that.
 */
#include "identity/identity.hpp"
#include "link/refusals.hpp"
#include "session/audio.hpp"
#include "session/fixture.hpp"
#include "session/own_state.hpp"

namespace orvane_yorn::tests {
namespace {

using Connection = Session;

TEST_F(Connection, EntersAndShowsTheServer)
{
    // A blank address is refused by the request itself. A blank nickname, just below, is replaced
    // by a default instead.
    EXPECT_EQ(rig.error_of("connection:connect", {{"address", " "}}), "Invalid request (Ungültiger Wert: address)");
    dial({{"nickname", " "}, {"password", "pw"}, {"privilegeKey", "key"}});
    const link::ConnectParams& params = rig.server().params;
    EXPECT_EQ(params.nickname, "Orvane User");
    EXPECT_EQ(params.password, "pw");
    EXPECT_EQ(params.hardware_id.size(), 32u);
    EXPECT_TRUE(identity::Identity::parse(params.private_key));
    // Dialling alone is not being connected: there is no server info yet and actions are refused.
    EXPECT_EQ(rig.get("connection:get-server-info"), nullptr);
    EXPECT_EQ(rig.error_of("connection:poke", {{"clientId", 2}}), "Not connected to a server");

    // The welcome message goes into the log without its markup. The host message is not logged
    // here, as the exact list below shows.
    accept("virtualserver_welcomemessage=[b]Hello[/b] virtualserver_hostmessage=Hidden virtualserver_uptime=90060");
    EXPECT_THAT(states(), ElementsAre("connecting", "connected"));
    EXPECT_THAT(log(), ElementsAre("Connecting to one.example", "Connected as Me", "Hello"));
    EXPECT_EQ(last("connection:on-event-log")["kind"], "server-message");
    EXPECT_EQ(shown_tree(), "Lobby(Kim Me) Games(Chess(Lee))");
    EXPECT_EQ(last("connection:on-connections-changed")["connections"][0]["label"], "One");
    EXPECT_EQ(rig.server().asked("channelsubscribeall").size(), 1u);
    EXPECT_THAT(cues(), IsEmpty());
    EXPECT_TRUE(rig.voice->view.audience);
    // 90060 seconds are 86400 + 3600 + 60, a day, an hour and a minute. The second that passes
    // here is added by the client's own clock.
    pass(1s);
    EXPECT_EQ(last("connection:on-server-info-changed")["serverInfo"]["onlineSince"],
              "1 Tag 1 Stunden 1 Minuten 1 Sekunden");
}

TEST_F(Connection, TheNumberOfChannelsFollowsWhatIsMadeAndDeleted)
{
    dial();
    // The server's own count is where the counting starts.
    accept("virtualserver_channelsonline=3");
    auto count_after = [&](const char* line) {
        say(line);
        return rig.get("connection:get-server-info")["channelCount"];
    };
    EXPECT_EQ(count_after("notifychannelcreated cid=4 cpid=0 channel_order=2 channel_name=Attic"), 4);
    // Channel 3 lies in channel 2 and goes with it, so the count falls from 4 to 2. The later news
    // about 3 finds it gone and must not subtract it again.
    EXPECT_EQ(count_after("notifychanneldeleted cid=2"), 2);
    EXPECT_EQ(count_after("notifychanneldeleted cid=3"), 2);
}

TEST_F(Connection, AnAddressThatCantBeReadLeavesTheServerAlone)
{
    const TabRef tab = connect();
    // The colon has no port behind it. The address has to be checked before the running connection
    // is given up, or a typing error would cost the user their place.
    EXPECT_EQ(rig.error_of("connection:connect", {{"address", "127.0.0.1:"}, {"nickname", "Me"}}),
              "Invalid server address: 127.0.0.1:");
    EXPECT_EQ(rig.get("connection:get-state"), "connected");
    EXPECT_FALSE(tab->closed);
}

TEST_F(Connection, WhoIsTwiceOnOneServerSeesAsWhom)
{
    auto titles = [&] {
        std::vector<std::string> all;
        for (const json& tab : rig.get("connection:list")["connections"])
            all.push_back(tab["label"]);
        return all;
    };
    connect();
    EXPECT_THAT(titles(), ElementsAre("One"));
    connect({{"address", "two.example"}, {"newTab", true}});
    EXPECT_THAT(titles(), ElementsAre("one.example · One", "two.example · One"));
    // The names are set directly, so only the labelling is tested and no server has to rename
    // anybody.
    rig.app->directory.tabs[0]->nickname = "Other";
    EXPECT_THAT(titles(), ElementsAre("Other · One", "Me · One"));
    connect({{"address", "two.example"}, {"newTab", true}, {"identityId", "other"}});
    rig.app->directory.tabs[0]->nickname = "Me";
    rig.app->directory.tabs[2]->nickname = "Other";
    // A label takes as little as sets it apart. The first shares its nickname with the second, but
    // not its address. The third has a nickname of its own. The second shares one thing with each
    // of the others and needs both.
    EXPECT_THAT(titles(), ElementsAre("one.example · One", "Me · two.example · One", "Other · One"));
}

TEST_F(Connection, ALongNameIsCutToWhatServersTake)
{
    // The cut at 30 characters falls right behind the blank, which is trimmed, so 29 letters
    // remain.
    dial({{"nickname", std::string(29, 'n') + " of mine"}});
    EXPECT_EQ(rig.server().params.nickname, std::string(29, 'n'));
}

TEST_F(Connection, AnsweredListsAreCompletedByWhatTheServerSentItself)
{
    dial();
    say("initserver aclid=1");
    // Rows that the server sends by itself come before the answer to the client's own question.
    // The password flag is missing from that answer and has to be kept from here, while channel 9
    // is not in it and has to go.
    say("channellist cid=1 channel_name=Lobby channel_flag_password=1|cid=9 channel_name=Gone");
    say("notifycliententerview clid=2 ctid=1 client_nickname=Kim");
    MadeUpConnection& server = rig.server();
    server.answer(server.asked("channellist").at(0), {"cid=1 pid=0 channel_name=Lobby"});
    // Channel 77 is unknown, and news of its move must neither create it nor stop the lists.
    say("notifychannelmoved cid=77");
    say("notifychannelcreated cid=2 cpid=0 channel_order=1 channel_name=Late");
    // The list puts client 2 into another channel under an old name. What was announced when Kim
    // entered is kept, and Far, whom only this list names, isn't shown.
    server.answer(
        server.asked("clientlist").at(0),
        {"clid=1 cid=2 client_nickname=Me|clid=2 cid=2 client_nickname=Old|clid=3 cid=1 client_nickname=Far"});
    EXPECT_EQ(shown_tree(), "Lobby(Kim) Late(Me)");
    const json channels = rig.get("connection:get-tree")[0]["children"];
    EXPECT_EQ(channels[0]["flags"], json({"password"}));
    EXPECT_EQ(channels[1]["flags"], json({"own-channel"}));

    server.answer(server.asked("servergetvariables").at(0), {"virtualserver_name=Named virtualserver_maxclients=32"});
    server.answer(server.asked("servergrouplist").at(0), {"sgid=6 name=Admin namemode=1"});
    // The group is put before the name because its namemode is 1.
    say("notifyservergroupclientadded clid=2 sgid=6");
    // A number with letters behind it is not read as 64: the 32 from before stays. The banner mode
    // 7 comes out as 2.
    say("notifyserveredited virtualserver_maxclients=64x virtualserver_hostbanner_mode=7");
    EXPECT_EQ(shown_tree(), "Lobby([Admin] Kim) Late(Me)");
    EXPECT_EQ(last("connection:on-connections-changed")["connections"][0]["label"], "Named");
    const json info = rig.get("connection:get-server-info");
    EXPECT_EQ(info["maxClients"], 32);
    EXPECT_EQ(info["bannerMode"], 2);
    EXPECT_EQ(info["channelCount"], 2);
}

TEST_F(Connection, WhoLeavesWhileTheListIsUnderWayDoesNotComeBackWithIt)
{
    dial();
    // Kim is reported gone even before the server introduces itself. The client list further down
    // still names them and must not bring them back.
    say("notifyclientleftview clid=2 cfid=1 ctid=0 reasonid=5");
    say("initserver aclid=1");
    say("channellist cid=1 channel_name=Lobby");
    say("notifyclientleftview clid=4 cfid=1 ctid=0 reasonid=5");
    // This row with reasonid=2 comes after the news that client 4 has left, so Ann stays out. Ben,
    // of whom no leaving was told, is taken in.
    say("notifycliententerview reasonid=2 ctid=1 clid=4 client_nickname=Ann|clid=5 client_nickname=Ben");
    MadeUpConnection& server = rig.server();
    server.answer(server.asked("channellist").at(0));
    server.answer(server.asked("clientlist").at(0),
                  {"clid=1 cid=1 client_nickname=Me|clid=2 cid=1 client_nickname=Kim"});
    EXPECT_EQ(shown_tree(), "Lobby(Ben Me)");
}

TEST_F(Connection, AFirstAttemptThatFailsIsFinal)
{
    dial();
    say(R"(error id=513 msg=nickname\sis\salready\sin\suse)");
    // The time in which a lost connection would be tried again passes, and the count below shows
    // that no second one was made.
    pass(3s);
    EXPECT_EQ(last("connection:on-state-changed")["error"], "This nickname is already taken");
    EXPECT_THAT(states(), ElementsAre("connecting", "error"));
    EXPECT_EQ(last("connection:on-disconnect-notice")["reconnecting"], false);
    EXPECT_EQ(rig.connections.size(), 1u);
}

TEST_F(Connection, WhereTheNetworkMayComeLaterTheFirstAttemptIsLikeALoss)
{
    // Two things turn a failed first attempt into a loss to be retried: the request says that it
    // waits for its server, or the reason for the failure is a missing network.
    const std::pair<json, Error> cases[] = {{{{"waitsForServer", true}}, verbatim("silence")},
                                            {json::object(), verbatim("unreachable", link::no_network)}};
    for (const auto& [request, why] : cases) {
        rig.lines.clear();
        dial(request);
        // The listener is taken out of the connection before it is told of the end, so nothing the
        // connection does later can reach the tab.
        std::exchange(*rig.server().listener, {}).on_end(why);
        pass(3s);
        accept();
        EXPECT_THAT(states(), ElementsAre("connecting", "reconnecting", "connected"));
    }
}

TEST_F(Connection, AChannelThatIsFullOrGoneKeepsNobodyOut)
{
    dial({{"defaultChannel", "/7"}});
    // The refusal concerns only the wished channel, so the client dials again at once without one
    // and the state stays at connecting. The failed try is still written into the log.
    say(R"(error id=777 msg=channel\smaxclient\sreached)");
    EXPECT_EQ(rig.server().params.default_channel, "");
    accept();
    EXPECT_THAT(states(), ElementsAre("connecting", "connected"));
    EXPECT_THAT(log(), testing::Contains(HasSubstr("connection failed")));
}

TEST_F(Connection, ABanOfSecondsIsWaitedFor)
{
    connect();
    fall_silent();
    pass(3s);
    // A ban seen while reconnecting would otherwise be final. Because the text says when to try
    // again, the tab goes on waiting: nothing is dialled for 29 seconds, though the text names 10,
    // and an attempt has been made by the fortieth.
    say(R"(error id=3331 msg=flood\sban extra_msg=you\smay\sretry\sin\s10\sseconds)");
    const std::size_t attempts = rig.connections.size();
    pass(29s);
    EXPECT_EQ(rig.connections.size(), attempts);
    pass(11s);
    accept();
    EXPECT_THAT(states(), ElementsAre("reconnecting", "connected"));
}

TEST_F(Connection, AListThatIsNeverAnsweredHoldsNobodyUp)
{
    dial();
    say("initserver aclid=1");
    say("channellist cid=1 cpid=0 channel_name=Lobby");
    say("channellistfinished");
    say("notifycliententerview ctid=1 clid=1 client_nickname=Me");
    // None of the lists the client asked for is answered. After this pause the tree is built from
    // what the server sent by itself.
    pass(2s);
    EXPECT_EQ(shown_tree(), "Lobby(Me)");
}

TEST_F(Connection, OneChannelAtATimeIsTheDefaultOne)
{
    connect();
    say("notifychanneledited cid=1 channel_flag_default=1");
    // The server says nothing about channel 1 any more, so the client has to take the flag from
    // it, or two channels would be the default.
    say("notifychanneledited cid=2 channel_flag_default=1");
    const TabRef tab = rig.app->directory.active_tab();
    EXPECT_EQ(arg(tab->channels[1], "channel_flag_default"), "0");
    EXPECT_EQ(arg(tab->channels[2], "channel_flag_default"), "1");
}

TEST_F(Connection, HowTheServerRemovesTheUserDecidesWhatFollows)
{
    // Each case gives how the user is removed, the state that follows, the sound cue and the
    // message. Kicks, bans and a plain goodbye are final, while a timeout and a stopped server
    // lead to reconnecting. A ban time of 3660 seconds reads as 1h 1m.
    const std::tuple<std::string, std::string, std::string, std::string> cases[] = {
        {"reasonid=5 invokerid=2 invokername=Kim reasonmsg=Bye", "disconnected", "server.kicked",
         "You got kicked from the server by Kim (Bye)"},
        {"reasonid=6 bantime=3660", "disconnected", "connection.banned", "You got banned from the server for 1h 1m"},
        {"reasonid=8", "disconnected", "connection.disconnected", "Disconnected from the server"},
        {"reasonid=3", "reconnecting", "connection.disconnected.timeout", "Connection lost (timeout)"},
        {"reasonid=11 reasonmsg=Update", "reconnecting", "connection.disconnected", "The server has stopped (Update)"},
    };
    for (const auto& [how, state, cue, message] : cases) {
        connect();
        say("notifyclientleftview clid=1 " + how);
        EXPECT_THAT(states(), ElementsAre(state));
        EXPECT_THAT(cues(), ElementsAre(cue));
        EXPECT_THAT(seen("connection:on-disconnect-notice", "message"), ElementsAre(message));
        EXPECT_EQ(last("connection:on-connections-changed")["connections"][0]["state"], state);
        // The tree is emptied in all of these cases, also when the tab is going to reconnect.
        EXPECT_EQ(shown_tree(), "");
    }
}

TEST_F(Connection, ALostConnectionIsTriedAgainEverMoreSlowlyAndStaysAway)
{
    TabRef tab = connect({{"privilegeKey", "key"}});
    // Away is set on the tab itself, and the call below then lets the servers and the voice engine
    // know.
    tab->away = true;
    tab->away_message = "Lunch";
    session::audio_changed(tab->directory);
    rig.get("connection:set-own-channel-commander", {{"enabled", true}});
    // The server stops answering, so the poke is still open when the connection is lost. It has to
    // end with an error and not wait for the next connection.
    rig.server().on_command = nullptr;
    const int waiting = rig.begin("connection:poke", {{"clientId", 2}});
    // The pause doubles up to 30 seconds and stays there. For 2s nothing may be dialled at 1.9s,
    // and one attempt must have come by about 2.67s. The extra third leaves room for a pause that
    // is drawn a little longer.
    for (Loop::Time pause : {2s, 4s, 8s, 16s, 30s, 30s}) {
        const std::size_t attempts = rig.connections.size();
        fall_silent();
        pass(pause - 100ms);
        ASSERT_EQ(rig.connections.size(), attempts);
        pass(100ms + pause / 3);
        ASSERT_EQ(rig.connections.size(), attempts + 1);
    }
    EXPECT_EQ(rig.finish(waiting).error().words, "Connection closed");
    // Six ends in a row give one notice, since only the first took a connection from the user.
    EXPECT_EQ(rig.events("connection:on-disconnect-notice").size(), 1u);
    EXPECT_THAT(log(),
                ElementsAre("Connection lost (timeout)", "Reconnecting", "Connecting to one.example",
                            "Disconnected, connection failed: silence"));
    // A privilege key is used up by the first entry, so it isn't sent on the way back.
    EXPECT_EQ(rig.server().params.privilege_key, "");

    accept();
    EXPECT_THAT(states(), ElementsAre("reconnecting", "connected"));
    // The new connection knows nothing of the user, so muting, away and channel commander are told
    // again in this order. An away user has no audience either, as the voice view shows below.
    EXPECT_EQ(arg(rig.server().asked("clientupdate").at(1).row, "client_input_muted"), "1");
    EXPECT_EQ(arg(rig.server().asked("clientupdate").at(2).row, "client_away_message"), "Lunch");
    EXPECT_EQ(arg(rig.server().asked("clientupdate").at(3).row, "client_is_channel_commander"), "1");
    EXPECT_FALSE(rig.voice->view.audience);

    fall_silent();
    pass(3s);
    // A ban without a time to retry ends the tab's efforts, and with them the states that were
    // kept for the way back.
    say("error id=3329 msg=banned");
    EXPECT_EQ(states().back(), "error");
    EXPECT_FALSE(tab->away);
    EXPECT_FALSE(tab->part<session::Commander>().is_on);
}

TEST_F(Connection, ANicknameThatTheUserHasChangedOutlastsALoss)
{
    connect({{"nickname", "Wish"}}); // the server calls them "Me"
    fall_silent();
    pass(3s);
    // The name the server assigned is not what the user asked for, so the retry uses the wish.
    EXPECT_EQ(rig.server().params.nickname, "Wish");
    accept();
    // A change during the stay replaces the wish, so the next retry asks for the new name.
    say("notifyclientupdated clid=1 client_nickname=New");
    fall_silent();
    pass(3s);
    EXPECT_EQ(rig.server().params.nickname, "New");
}

// Whoever goes on speaking would speak to strangers.
TEST_F(Connection, AWayBackThatLeadsIntoAnotherChannelIsTold)
{
    connect();
    // The first round comes back into the channel the user was in, and nothing is said. In the
    // second they had been moved to Chess and land in Lobby, which is told with one message and
    // one cue.
    for (const bool was_elsewhere : {false, true}) {
        if (was_elsewhere)
            say("notifyclientmoved clid=1 ctid=3 reasonid=0");
        fall_silent();
        pass(3s);
        // The notices about the loss itself are cleared away, so only those about the return are
        // compared.
        rig.lines.clear();
        accept();
        const Texts told = was_elsewhere
            ? Texts{"The connection is back, but you are now in channel Lobby, no longer in Chess"}
            : Texts{};
        EXPECT_EQ(seen("connection:on-disconnect-notice", "message"), told);
        EXPECT_EQ(cues().size(), told.size());
    }
}

TEST_F(Connection, TheEarlierSessionOnTheServerHoldsNobodyUp)
{
    connect();
    say("notifyclientmoved clid=1 ctid=3 reasonid=0");
    fall_silent();
    pass(3s);
    EXPECT_EQ(rig.server().params.default_channel, "/3");
    // The channel asked for no longer exists, and the attempt is repeated without it.
    say("error id=768 msg=invalid\\schannelID");
    EXPECT_EQ(rig.server().params.default_channel, "");
    // The server may still hold the lost session, whose name is then taken. A digit is added for
    // now so that the user gets in.
    say("error id=513 msg=nickname\\sin\\suse");
    EXPECT_EQ(rig.server().params.nickname, "Me1");

    accept("", "Me1");
    // Client 9 carries the user's own identity and old name: it is the earlier session. As soon as
    // it leaves, the client asks for its old nickname again.
    say("notifycliententerview ctid=1 clid=9 client_nickname=Me client_unique_identifier=me=");
    pass(1s);
    say("notifyclientleftview clid=9 cfid=1 ctid=0 reasonid=3");
    pass(1s);
    EXPECT_EQ(arg(rig.server().asked("clientupdate").back().row, "client_nickname"), "Me");
}

TEST_F(Connection, ATakenNameOfFullLengthIsNotTriedWithoutPause)
{
    // The name already fills all 30 characters and ends in 1. Putting a 1 in the last place would
    // give the same name, be refused and be tried again without end, so the next name has to
    // differ.
    const std::string name = std::string(29, 'x') + "1";
    dial({{"nickname", name}});
    accept("", name);
    fall_silent();
    pass(3s);
    say("error id=513 msg=nickname\\sin\\suse");
    EXPECT_NE(rig.server().params.nickname, name);
}

TEST_F(Connection, AServerKnowsOfARecordingForAsLongAsItRuns)
{
    // Collects what one connection was told about recording, in order, so a repeated or missing
    // message shows up.
    auto told = [&](std::size_t attempt) {
        Texts values;
        for (const codec::ParsedCommand& update : rig.connections.at(attempt)->asked("clientupdate"))
            if (update.row.contains("client_is_recording"))
                values.push_back(arg(update.row, "client_is_recording"));
        return values;
    };
    connect();
    rig.get("connection:set-recording", {{"recording", true}});
    fall_silent();
    pass(3s);
    accept();
    // The recording goes on during the loss, and the server entered again has to learn of it.
    EXPECT_THAT(told(1), ElementsAre("1"));

    connect({{"address", "two.example"}, {"newTab", true}});
    EXPECT_THAT(told(1), ElementsAre("1"));
    // Stopping reaches the first server as well, although a newer tab has been opened since, and
    // so does the new start below.
    rig.get("connection:set-recording", {{"recording", false}});
    EXPECT_THAT(told(1), ElementsAre("1", "0"));

    rig.get("connection:set-recording", {{"recording", true}});
    EXPECT_THAT(told(1), ElementsAre("1", "0", "1"));
    dial({{"address", "three.example"}});
    accept();
    // This connection is made while a recording runs, so it is told on entering, without the page
    // asking again.
    EXPECT_THAT(told(3), ElementsAre("1"));
}

TEST_F(Connection, TheSecurityLevelIsRaisedOnce)
{
    dial();
    const identity::Identity key = *identity::Identity::parse(rig.server().params.private_key);
    // The client searches for a key offset that gives the demanded level and then dials again by
    // itself. The loop runs until that second connection is there, as the search has no fixed
    // length.
    say("error id=519 extra_msg=12");
    rig.loop.until([&] { return rig.connections.size() == 2; });
    EXPECT_GE(identity::security_bits(key.public_key, rig.server().params.key_offset), 12);
    // A second demand after the level was raised is final, or a server could keep the client
    // computing by asking for one more each time.
    say("error id=519 extra_msg=13");
    EXPECT_EQ(last("connection:on-state-changed")["error"], "The server requires identity security level 13");

    dial();
    // A level of 40 is refused before any search, and no second attempt follows.
    say("error id=519 extra_msg=40");
    EXPECT_THAT(log(), testing::Contains(HasSubstr("too high")));
    EXPECT_EQ(states().back(), "error");
}

TEST_F(Connection, ARefusedVersionTellsOfItsSetting)
{
    dial();
    say("error id=522 msg=outdated");
    // The refusal has to name the setting that the user can change to get in.
    EXPECT_THAT(last("connection:on-state-changed")["error"], HasSubstr("clientVersion"));
}

TEST_F(Connection, DisconnectingWorksInEveryState)
{
    rig.get("connection:set-quit-message", {{"message", std::string(300, 'x')}});
    // The quit message is cut to 255 characters when it is stored, and the goodbye carries that
    // shorter text.
    EXPECT_EQ(rig.get("connection:get-quit-message")["message"], std::string(255, 'x'));
    // Leaving has to send the goodbye both while the server is still being dialled and after it
    // was entered.
    const std::function<void()> ways[] = {[&] { dial(); }, [&] { connect(); }};
    for (const auto& reach : ways) {
        reach();
        rig.get("connection:disconnect");
        EXPECT_EQ(rig.server().goodbye, std::string(255, 'x'));
    }
    connect();
    fall_silent();
    // The tab is only waiting for its next attempt here. That attempt must be called off: two
    // connections from the loop and this one make 3, and no fourth may come.
    rig.get("connection:disconnect-all");
    pass(3s);
    EXPECT_EQ(rig.connections.size(), 3u);
    EXPECT_EQ(states().back(), "disconnected");
    EXPECT_EQ(last("connection:on-tree-changed")["tree"], json::array());
    EXPECT_EQ(rig.get("connection:list"), json::parse(R"({"activeConnectionId":null,"connections":[]})"));
    EXPECT_FALSE(rig.voice->view.any_connected);
}

TEST_F(Connection, TabsAreOpenedReplacedAndClosed)
{
    const std::string one = connect()->id;
    const std::string two = connect({{"address", "two.example"}, {"newTab", true}})->id;
    ASSERT_NE(one, two);

    // Another one takes the place of the tab's connection, whose late news no longer count.
    rig.get("connection:set-active", {{"connectionId", one}});
    // A copy of the listener is kept so that the old connection can still report after it was
    // replaced. A kick and a loss from it must not touch the new attempt.
    const link::Listener old = *rig.connections[0]->listener;
    // Neither scheme, capitals, port nor password in the address makes it another tab: the active
    // one is used again, and the password must not show up in anything sent to the page.
    EXPECT_EQ(dial({{"address", "oynserver://ONE.example:9987?password=secret"}})->id, one);
    old.on_rows(codec::parse("notifyclientleftview clid=1 reasonid=5"));
    old.on_end(verbatim("silence"));
    EXPECT_EQ(states().back(), "connecting");
    EXPECT_THAT(to_text(rig.lines), testing::Not(HasSubstr("secret")));
    EXPECT_TRUE(rig.connections[0]->goodbye);
    EXPECT_FALSE(rig.connections[1]->goodbye);

    // An unknown id leaves the active tab as it was.
    EXPECT_EQ(rig.get("connection:set-active", {{"connectionId", "nobody"}})["activeConnectionId"], one);
    EXPECT_EQ(dial({{"address", "three.example"}, {"connectionId", two}})->id, two);
    // An id without a tab must not fall back on the tab used last.
    EXPECT_NE(dial({{"address", "four.example"}, {"connectionId", "gone"}})->id, two);
    rig.get("connection:disconnect");
    dial({{"address", "two.example"}, {"connectionId", two}});
    accept();
    rig.get("connection:set-active", {{"connectionId", one}});
    // An unknown id must not mean the active tab. If it did, the next line would disconnect the
    // second tab and nothing would be left to show.
    rig.get("connection:disconnect", {{"connectionId", "nobody"}});
    rig.get("connection:disconnect");
    // When the active tab goes, the remaining one comes to the front and its tree is sent again,
    // so the page doesn't keep showing the old one.
    EXPECT_EQ(last("connection:on-connections-changed")["activeConnectionId"], two);
    EXPECT_EQ(shown_tree(), "Lobby(Kim Me) Games(Chess(Lee))");
    EXPECT_EQ(last("connection:on-tree-changed")["connectionId"], two);
}

TEST_F(Connection, SomebodysSecondIdentityDoesntThrowOutTheFirst)
{
    const std::string first = connect()->id, other = connect({{"address", "two.example"}, {"newTab", true}})->id;
    const json second = rig.get("identity:create", "Second");
    // The new identity takes the place of the active tab's connection only. The other tab stays
    // connected and gets no goodbye.
    EXPECT_EQ(dial({{"identityId", second["id"]}})->id, other);
    EXPECT_FALSE(rig.connections[0]->goodbye);
    EXPECT_TRUE(rig.app->directory.find(first)->connected());
}

TEST_F(Connection, WhomAServerDoesntLetInGetsBackToWhereTheyWere)
{
    const auto listed = [&](const char* name) { return member(rig.get("connection:list")["connections"][0], name); };
    // Everything that has to be right on the way back is changed once: a key that is used up, a
    // password, another channel and another nickname.
    connect({{"privilegeKey", "used up"}, {"password", "first"}});
    say("notifyclientmoved ctid=2 clid=1 reasonid=0");
    say("notifyclientupdated clid=1 client_nickname=Ann");
    // Two refused servers in a row must not push out the one the user was really on, so the way
    // back still leads to the first.
    for (const char* next : {"two.example", "three.example"}) {
        dial({{"address", next}});
        EXPECT_EQ(listed("serverBefore"), "One"); // a silent one need not be waited for
        say(R"(error id=520 msg=invalid\spassword)");
        EXPECT_EQ(listed("serverBefore"), "One") << next;
    }

    rig.get("connection:go-back");
    rig.get("connection:go-back"); // a double click
    // The first entry, two refused servers and one return make 4. The second click must not dial
    // again.
    EXPECT_EQ(rig.connections.size(), 4u);
    const link::ConnectParams& way = rig.server().params;
    EXPECT_EQ(way.address, "one.example");
    EXPECT_EQ(way.password, "first");
    // The return leads to the last channel and uses the last nickname, not the values of the first
    // request.
    EXPECT_EQ(way.default_channel, "/2");
    EXPECT_EQ(way.nickname, "Ann");
    EXPECT_EQ(way.privilege_key, "");

    // Whoever is thrown out isn't led back there, nor to the servers before.
    accept();
    say("notifyclientleftview cfid=1 ctid=0 clid=1 reasonid=5 invokername=Kim reasonmsg=spam");
    EXPECT_EQ(listed("ended")["title"], "Kicked from the server");
    EXPECT_THAT(text(listed("ended"), "message"), HasSubstr("spam"));
    // After a kick there is no way back to offer. The next server that falls silent must not bring
    // back the older one either.
    EXPECT_EQ(listed("serverBefore"), json());
    dial({{"address", "two.example"}});
    fall_silent();
    EXPECT_EQ(listed("serverBefore"), json());
}

TEST_F(Connection, PageCommandsBecomeServerCommands)
{
    connect();
    // Each case gives the page's request, its payload and either the command that is sent or the
    // error shown. Channel ids are taken with or without their prefix. A channel password is not
    // sent as it was typed. The id pm-uid-kim%2B%3D holds the identity kim+= in percent form,
    // which is looked up and gives client 2.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"connection:join-channel", R"({"channelId":"ch-2"})", "clientmove clid=1 cid=2"},
        {"connection:join-channel", R"({"channelId":"2","password":"a"})",
         R"(clientmove clid=1 cid=2 cpw=hvfkN\/qlp\/zhXR3cuerq6jd2Z7g=)"},
        {"connection:join-channel", R"({"channelId":"ch-0"})", "Invalid request (Ungültiger Channel)"},
        {"connection:move-client", R"({"clientId":0,"channelId":"2"})", "Invalid request (Ungültige Client-ID)"},
        {"connection:move-clients", R"({"clientIds":[2,3],"channelId":"2"})", "clientmove clid=2 cid=2"},
        {"connection:kick-client", R"({"clientId":2,"reasonId":5,"reason":"go on"})",
         R"(clientkick clid=2 reasonid=5 reasonmsg=go\son)"},
        {"connection:kick-client", R"({"clientId":2,"reasonId":6})", "Invalid request (Ungültiger Wert: reasonId)"},
        {"connection:poke", R"({"clientId":2,"message":""})", "clientpoke clid=2 msg"},
        {"connection:set-own-nickname", R"({"nickname":"Jé"})", "clientupdate client_nickname=Jé"},
        {"connection:set-own-nickname", R"({"nickname":" "})", "Incomplete request (Nickname fehlt)"},
        {"connection:set-recording", R"({"recording":true})", "clientupdate client_is_recording=1"},
        {"connection:delete-channel", R"({"channelId":"ch-3"})", "channeldelete cid=3 force=1"},
        {"chat:send-message", R"({"channelId":"server-root","text":"a|b"})",
         R"(sendtextmessage targetmode=3 target=0 msg=a\pb)"},
        {"chat:send-message", R"({"channelId":"ch-1","text":"a"})", "sendtextmessage targetmode=2 target=1 msg=a"},
        {"chat:send-message", R"({"channelId":"pm-uid-kim%2B%3D","text":"a"})",
         "sendtextmessage targetmode=1 target=2 msg=a"},
        {"chat:send-message", R"({"channelId":"pm-uid-x","text":"a"})",
         "The person you are chatting with is not connected"},
    };
    for (const auto& [channel, payload, expected] : cases) {
        // A refused request sends nothing to compare, so its error stands in the place of the
        // command.
        const std::string error = rig.error_of(channel, json::parse(payload));
        EXPECT_EQ(error.empty() ? sent() : error, expected);
    }

    // Several are moved by one command, and who is left behind is named.
    rig.server().lines.clear();
    rig.server().on_command = [&](const auto& command) { rig.server().answer(command, {}, "id=781 msg=locked"); };
    EXPECT_EQ(rig.error_of("connection:move-clients", {{"clientIds", {2, 3}}, {"channelId", "2"}}), "locked");
    // Both people go into one command. When the server refuses it for a reason that would meet
    // them all alike, it isn't repeated one by one.
    EXPECT_EQ(rig.server().lines.size(), 1u);
    EXPECT_THAT(rig.server().lines.back(), testing::EndsWith("|clid=3 cid=2"));
    rig.server().on_command = [&](const auto& command) {
        // One line is left from before and the joint command is the second, so it gets the
        // refusal. From the third line on they are moved singly: Kim succeeds, Lee doesn't, and
        // only Lee is named.
        const bool is_for_one = rig.server().lines.size() > 2;
        rig.server().answer(command, {},
                            is_for_one && arg(command.row, "clid") == "2" ? "id=0 msg=ok" : "id=512 msg=gone");
    };
    EXPECT_EQ(rig.error_of("connection:move-clients", {{"clientIds", {2, 3}}, {"channelId", "2"}}), "Not moved: Lee");

    rig.server().on_command = [&](const auto& command) {
        // The server only speaks of a wrong size, and the client turns this into advice that fits
        // a nickname.
        rig.server().answer(command, {}, R"(id=1541 msg=invalid\sparameter\ssize)");
    };
    EXPECT_EQ(rig.error_of("connection:set-own-nickname", {{"nickname", "Jé"}}),
              "A nickname needs at least three characters");

    // Whoever is there already is where they should be.
    rig.server().on_command = [&](const auto& command) {
        // Error 770 says that the client is in that channel already. Moving them there has then
        // reached its aim and counts as success.
        rig.server().answer(command, {}, arg(command.row, "clid") == "2" ? "id=770 msg=already" : "id=0 msg=ok");
    };
    EXPECT_EQ(rig.error_of("connection:move-clients", {{"clientIds", {2, 3}}, {"channelId", "2"}}), "");
}

TEST_F(Connection, AnActionReachesWhomTheUserSaw)
{
    connect();
    // A client number may have passed to somebody else since the page drew its menu, so the
    // identity decides. Number 2 with Lee's identity leads to client 3. Ann's identity is nowhere,
    // so nobody is poked or kicked in their place, and their name is used where the page sent one.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"connection:poke", R"({"clientId":2,"clientUniqueId":"kim+="})", "clientpoke clid=2 msg"},
        {"connection:poke", R"({"clientId":2,"clientUniqueId":"lee="})", "clientpoke clid=3 msg"}, // back under 3
        {"connection:poke", R"({"clientId":2,"clientUniqueId":"ann=","nickname":"Ann"})", "Ann is no longer here"},
        {"connection:kick-client", R"({"clientId":7,"clientUniqueId":"ann=","reasonId":5})",
         "This client is no longer on the server"},
        {"connection:move-clients",
         R"({"clientIds":[2,9,3],"channelId":"2","people":[{"clientId":2,"clientUniqueId":"kim+="},
             {"clientId":9,"clientUniqueId":"ann=","nickname":"Ann"},{"clientId":3,"clientUniqueId":"lee="}]})",
         "Not moved: Ann"},
        {"chat:send-message", R"({"channelId":"ch-2","text":"psst"})",
         "You are not in this channel. Messages only reach your own"},
    };
    for (const auto& [channel, payload, expected] : cases) {
        const std::string error = rig.error_of(channel, json::parse(payload));
        EXPECT_EQ(error.empty() ? sent() : error, expected);
    }
    // The two who are still there are moved by one command although Ann was left out.
    EXPECT_THAT(rig.server().lines.back(), testing::EndsWith("|clid=3 cid=2"));
}

TEST_F(Connection, WhoWritesFromOutOfSightIsAnsweredAndNobodyElse)
{
    connect();
    std::string holders, refusal = "id=0 msg=ok", holder_of_9;
    // The server's replies are steered by three variables: who holds the identity, whether that
    // question is allowed, and who has number 9. The rows go out before the line that ends the
    // command.
    rig.server().on_command = [&](const codec::ParsedCommand& command) {
        if (command.name == "clientgetids" && !holders.empty())
            rig.server().say("notifyclientids cluid=far= " + holders);
        if (command.name == "clientgetuidfromclid" && !holder_of_9.empty())
            rig.server().say(fmt::format("notifyclientuidfromclid clid=9 cluid={}", holder_of_9));
        rig.server().answer(command, {}, command.name == "clientgetids" ? refusal : "id=0 msg=ok");
    };
    // Answers the same conversation each time and returns either the command that went out or the
    // error, so the steps below can be compared directly.
    auto answer = [&] {
        const std::string error = rig.error_of("chat:send-message", {{"channelId", "pm-uid-far%3D"}, {"text", "yes"}});
        return error.empty() ? sent() : error;
    };
    const std::string gone = "The person you are chatting with is not connected";
    auto reaches = [](int client) { return fmt::format("sendtextmessage targetmode=1 target={} msg=yes", client); };
    say("notifytextmessage targetmode=1 msg=psst target=1 invokerid=8 invokername=Far invokeruid=far=");
    // Two clients share the identity. The answer goes to number 8, the one who wrote, not to the
    // first row.
    holders = "clid=7 name=Far1|cluid=far= clid=8 name=Far";
    EXPECT_EQ(answer(), reaches(8));
    say("notifytextmessage targetmode=1 msg=yes target=8 invokerid=1 invokername=Me invokeruid=me=");
    // The echo of the user's own message belongs to the same conversation, although it names only
    // the number it was sent to.
    EXPECT_EQ(rig.events("chat:on-message").back()["channelId"], "pm-uid-far%3D");
    // The partner has come back under another number, and the identity leads the answer there.
    holders = "clid=9 name=Far";
    EXPECT_EQ(answer(), reaches(9));
    // An empty result means that nobody has this identity now, which is different from not being
    // allowed to ask.
    holders = "", refusal = "id=1281 msg=empty";
    EXPECT_EQ(answer(), gone);

    // Where one may not ask for them, the server says who has their number now.
    refusal = "id=2568 msg=no";
    EXPECT_THAT(answer(), HasSubstr("out of view"));
    // Number 9 now belongs to somebody else, so nothing may be sent to it. Only when the server
    // names the partner's own identity does the message go out.
    holder_of_9 = "mia=";
    EXPECT_THAT(answer(), HasSubstr("out of view"));
    holder_of_9 = "far=";
    // A server that doesn't know the command is treated like one that forbids it: the number last
    // used is checked instead.
    for (const char* unwilling : {"id=2568 msg=no", "id=256 msg=command\\snot\\sfound"}) {
        refusal = unwilling;
        EXPECT_EQ(answer(), reaches(9));
    }

    holder_of_9 = "new=";
    EXPECT_THAT(answer(), HasSubstr("out of view"));
    say("notifycliententerview ctid=1 clid=5 client_nickname=Far client_unique_identifier=far="
        "|clid=6 client_nickname=Far1 client_unique_identifier=far=");
    // Both clients are in view now, and again the one who wrote last gets the answer.
    say("notifytextmessage targetmode=1 msg=here target=1 invokerid=6 invokername=Far1 invokeruid=far=");
    EXPECT_EQ(answer(), reaches(6));
    // A choice the user made counts for more than who wrote last.
    rig.get("chat:choose-partner", {{"channelId", "pm-uid-far%3D"}, {"clientId", 5}}); // who was clicked
    EXPECT_EQ(answer(), reaches(5));
}

TEST_F(Connection, AMessageThatTheServerHasSentBackHasGoneOutThoughItsAnswerIsLost)
{
    connect();
    auto write = [&](const char* words) {
        return rig.begin("chat:send-message", {{"channelId", "pm-uid-kim%2B%3D"}, {"text", words}});
    };
    // This echo comes before the message is written, so it must not be taken as proof that the
    // later one arrived.
    say("notifytextmessage targetmode=1 msg=unheard target=2 invokerid=1 invokername=Me invokeruid=me=");
    // The server takes commands without ever answering them.
    rig.server().on_command = [](const codec::ParsedCommand&) {};
    const int heard = write("heard"), unheard = write("unheard");
    say("notifytextmessage targetmode=1 msg=heard target=2 invokerid=1 invokername=Me invokeruid=me=");
    // The wait for the answers runs out in this time. Only the message whose echo came back counts
    // as sent; the other one fails.
    pass(40s);
    EXPECT_TRUE(rig.finish(heard).has_value());
    EXPECT_FALSE(rig.finish(unheard).has_value());
}

TEST_F(Connection, WhatWasBegunOnOneServerNeverReachesTheNextInTheSameTab)
{
    connect();
    auto visit = [&] { return rig.get("connection:list")["connections"][0]["visit"]; };
    // The page notes the visit when it offers an action and sends it along, so the action can be
    // tied to that stay.
    const json before = visit(), unban = {{"banId", 7}, {"visit", before}};
    fall_silent();
    pass(3s);
    accept();
    // Coming back to the same server after a loss continues the visit, and the unban from before
    // is still carried out.
    EXPECT_EQ(visit(), before);
    EXPECT_EQ(rig.error_of("connection:delete-ban", unban), "");
    const json id = rig.get("connection:list")["activeConnectionId"];
    // This dialog belongs to the visit, the one below to no connection. When the tab goes to
    // another server, the first is ended with nothing chosen while the second stays open.
    const int upload = rig.begin("app:show-open-dialog", {{"connectionId", id}, {"visit", before}});
    const int import = rig.begin("app:show-open-dialog", json::object());
    rig.get("connection:connect", {{"address", "two.example"}, {"nickname", "Me"}});
    accept();
    EXPECT_NE(visit(), before);
    EXPECT_EQ(rig.finish(upload).value(), nullptr);
    EXPECT_FALSE(rig.is_answered(import));
    EXPECT_EQ(rig.error_of("connection:delete-ban", unban), "The connection that this was meant for has ended");
    // Ban numbers count for one server alone, so the old request must not reach the new one.
    EXPECT_THAT(rig.server().asked("bandel"), IsEmpty());
}

TEST_F(Connection, WhoEntersTheSameServerAgainGoesOnWithWhatWasSaidUnlessTheyHadLeft)
{
    connect();
    const std::string secret = "notifytextmessage targetmode=1 target=1 msg=secret ";
    // The first message comes with an identity and the second with only a client number. Just the
    // first can be matched to the same person after entering again.
    say(secret + "invokerid=2 invokername=Kim invokeruid=kim+=");
    say(secret + "invokerid=7 invokername=Mask");
    // This address is dialled but never entered, so it must not cost the user their messages.
    rig.get("connection:connect", {{"address", "mistyped"}, {"nickname", "Me"}});
    // Going back to the first server keeps its one message. Entering another drops it, and
    // returning after that doesn't bring it back.
    for (const auto& [address, messages] : {std::pair("one.example", 1), {"two.example", 0}, {"one.example", 0}}) {
        connect({{"address", address}});
        EXPECT_EQ(rig.get("chat:get-messages", "pm-uid-kim%2B%3D").size(), messages) << address;
    }
    // In the first round the user is kicked before the tabs are closed, so they hadn't left by
    // themselves and the message is kept. In the second they close the tabs while connected, which
    // counts as leaving and drops it.
    for (const int messages : {1, 0}) {
        say(secret + "invokerid=2 invokername=Kim invokeruid=kim+=");
        say(secret + "invokerid=7 invokername=Mask");
        if (messages > 0)
            say("notifyclientleftview cfid=1 ctid=0 clid=1 reasonid=5 invokername=Kim reasonmsg=spam");
        rig.app->directory.close_all();
        connect();
        EXPECT_EQ(rig.get("chat:get-messages", "pm-uid-kim%2B%3D").size(), messages);
        EXPECT_EQ(rig.get("chat:get-messages", "pm-7").size(), 0); // whoever has that number now
    }
}

} // namespace
} // namespace orvane_yorn::tests
