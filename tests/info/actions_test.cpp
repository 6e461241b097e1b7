/*
 * Sends requests over the app's channels and checks what comes of them: the command that reaches
 * the server, the log, the cues and the state of the tabs. The Info tests start connected and set
 * outcomes or unanswered before a request to choose the server's reply. The Session test starts
 * without a tab and then stays at connecting. Since all_sent empties the list of commands, each
 * check sees only those since the last one.
 */
#include "info/fixture.hpp"

namespace orvane_yorn::tests {
namespace {

TEST_F(Info, ActionsBecomeOneCommandEachAndAreLoggedOnlyWhenTheyWorked)
{
    // A case without logged expects an empty log. What a payload leaves out has a meaning:
    // subscribe-channel without subscribe unsubscribes, and a chat status without status is a
    // closed chat, but request-talk-power without enabled does ask for it. "pm-uid-kim%2B%3D"
    // holds the percent-encoded identity "kim+=", which is found as client 2.
    const struct {
        std::string channel, payload, command, logged;
    } cases[] = {
        {"set-client-talker", R"({"clientId": 2, "enabled": true})", "clientedit clid=2 client_is_talker=1"},
        {"request-talk-power", R"({"message": " hi "})",
         "clientupdate client_talk_request=1 client_talk_request_msg=hi"},
        {"request-talk-power", R"({"enabled": false, "message": "hi"})", "clientupdate client_talk_request=0"},
        {"set-own-channel-commander", "{}", "clientupdate client_is_channel_commander=0"},
        {"edit-client-description", R"({"clientId": 2, "description": "x"})", "clientedit clid=2 client_description=x",
         "Description of client 2 updated"},
        {"set-client-channel-group", R"({"channelId": "ch-1", "clientDatabaseId": 7, "channelGroupId": 5})",
         "setclientchannelgroup cldbid=7 cgid=5 cid=1", "Channel group set"},
        {"send-private-chat-status", R"({"channelId": "pm-uid-kim%2B%3D", "status": "composing"})",
         "clientchatcomposing clid=2"},
        {"send-private-chat-status", R"({"channelId": "pm-9"})", "clientchatclosed clid=9"},
        {"subscribe-channel", R"({"channelId": "ch-2"})", "channelunsubscribe cid=2",
         "Unsubscribed from channel Games"},
        {"subscribe-all-channels", R"({"subscribe": true})", "channelsubscribeall", "Subscribed to all channels"},
        {"move-channel", R"({"channelId": "ch-3"})", "channelmove cid=3 cpid=0 order=0"},
    };
    for (const auto& [channel, payload, command, logged] : cases) {
        SCOPED_TRACE(command);
        rig.lines.clear();
        // The server's outcomes go by the first word, so "clientedit clid=2 client_is_talker=1" is
        // refused under "clientedit".
        outcomes[command.substr(0, command.find(' '))] = denied;
        // The same request runs twice, first refused and then accepted. Both send the command, but
        // the log must hold its text just once.
        EXPECT_EQ(rig.error_of("connection:" + channel, json::parse(payload)), "denied");
        outcomes.clear();
        EXPECT_EQ(rig.get("connection:" + channel, json::parse(payload)), nullptr);
        EXPECT_THAT(all_sent(), ElementsAre(command, command));
        EXPECT_EQ(join(log(), "|"), logged);
    }
    // The server sent no notice of the new description, so the accepted edit itself must have
    // brought it into the tab's data.
    EXPECT_EQ(rig.get("connection:get-user-info", "u-2")["description"], "x");
    EXPECT_EQ(rig.error_of("connection:subscribe-channel", {{"channelId", "2"}}),
              "Invalid request (Ungültiger Channel)");
    // A partner who has left is no error: the status is dropped and nothing is sent.
    EXPECT_EQ(rig.get("connection:send-private-chat-status", {{"channelId", "pm-uid-gone"}}), nullptr);
    EXPECT_THAT(all_sent(), IsEmpty());
}

TEST_F(Session, NoTabAndATabThatIsNotConnectedAreToldApart)
{
    const std::string refused = "Not connected to a server";
    const json payload = {{"channelId", "ch-1"}, {"clientId", 1}};
    // The two texts are the errors expected without a tab and with one that is still connecting.
    // An empty one means that the request passes quietly, as select-node does once there is a tab.
    const std::tuple<const char*, std::string, std::string> cases[] = {
        {"connection:edit-channel", refused, refused},
        {"connection:get-server-connection-info", refused, refused},
        {"connection:select-node", refused, ""},
        {"connection:set-away", refused, ""},
        {"connection:refresh-user-info", refused, ""},
        {"connection:move-channels", refused, "Invalid request (Ungültiger Ziel-Channel)"},
        {"connection:get-channel-edit-details", refused, "The channel's properties could not be loaded"},
        {"connection:refresh-channel-info", "", ""},
        {"connection:get-client-connection-info", "", ""},
        {"connection:get-editable-server-properties", "", ""},
        {"connection:send-private-chat-status", "", ""},
        {"chat:get-messages", "", ""},
    };
    for (const auto& [channel, without_tab, connecting] : cases)
        EXPECT_EQ(rig.error_of(channel, payload), without_tab) << channel;
    dial();
    for (const auto& [channel, without_tab, connecting] : cases)
        EXPECT_EQ(rig.error_of(channel, payload), connecting) << channel;
    // Even the requests that passed have sent nothing to a server that isn't connected yet.
    EXPECT_THAT(rig.server().lines, IsEmpty());
}

TEST_F(Info, AwayHoldsWhateverTheServerSaysAndRemembersItsMessageUntilTheReturn)
{
    // The refusal must not matter: the tab counts as away and is muted all the same.
    outcomes["clientupdate"] = denied;
    rig.get("connection:set-away", {{"away", true}, {"message", "tea"}});
    // This call brings no message, so the "tea" of the first one is sent again.
    rig.get("connection:set-away", {{"away", true}});
    EXPECT_EQ(sent(), "clientupdate client_away=1 client_away_message=tea");
    EXPECT_TRUE(tab->away && tab->input_muted() && tab->output_muted());
    // Without away the user returns. The message given here is ignored, and the command clears the
    // one on the server.
    rig.get("connection:set-away", {{"message", "ignored"}});
    EXPECT_EQ(sent(), "clientupdate client_away=0 client_away_message");
    EXPECT_FALSE(tab->away || tab->input_muted() || tab->output_muted());
    // Going away twice plays its cue only once.
    EXPECT_THAT(cues(), ElementsAre("away_activated", "away_deactivated"));
}

TEST_F(Info, AwayOnAllTabsWaitsForNoServerAndGivesTheMicrophoneBackToTheTabThatHadIt)
{
    // The commands stay open, so the requests are started with begin; get would wait for their
    // result.
    unanswered = {"clientupdate"};
    const TabRef second = rig.add_tab("second"), third = rig.add_tab("third");
    // The second tab has the microphone. On the return it alone is unmuted, while the other two
    // stay muted although they are no longer away.
    rig.app->directory.microphone = second->id;
    rig.begin("connection:set-away", {{"away", true}, {"all", true}});
    EXPECT_TRUE(tab->input_muted() && second->input_muted() && third->input_muted());
    EXPECT_EQ(sent(), "clientupdate client_away=1 client_away_message");
    rig.begin("connection:set-away", {{"all", true}});
    EXPECT_TRUE(tab->input_muted() && !second->input_muted() && third->input_muted());
    // The tab is back at once, though the server has answered neither command.
    EXPECT_FALSE(tab->away || tab->output_muted() || third->away);
}

TEST_F(Info, PeopleAreFoundOnEveryServerTheOneInFrontFirst)
{
    const TabRef front = rig.add_tab("front"), lost = rig.add_tab("lost");
    // A tab that is reconnecting is left out, so of three tabs two are listed.
    lost->state = session::State::Reconnecting;
    rig.app->directory.active = front->id;
    front->label = "Mine";
    front->server_name = "Theirs";
    const json servers = rig.get("connection:list-presence", {{"uniqueIds", {"kim+=", "far="}}});
    ASSERT_EQ(servers.size(), 2u);
    // The front tab comes first even though nobody was found there. "far=" is on no server and
    // appears nowhere.
    expect_members(servers[0], R"({"connectionId": "front", "label": "Mine", "name": "Theirs", "uniqueIds": []})");
    expect_members(servers[1], R"({"uniqueIds": ["kim+="]})");
    EXPECT_EQ(servers[1]["visit"], tab->visit);
}

TEST_F(Info, TypingNoticesNameTheirSender)
{
    // Client 1 is the user, whose own notice makes no event, so three notices give two.
    say("notifyclientchatcomposing clid=1");
    say("notifyclientchatcomposing clid=2");
    // Client 9 isn't known here. The identity comes from the notice, and the name falls back to
    // "Unbekannt".
    say("notifyclientchatclosed clid=9 cluid=far=");
    const auto notices = rig.events("connection:on-private-chat-status");
    ASSERT_EQ(notices.size(), 2u);
    expect_members(notices[0], R"({"clientId": 2, "nickname": "Kim", "status": "composing", "uniqueId": "kim+="})");
    expect_members(notices[1], R"({"nickname": "Unbekannt", "status": "closed", "uniqueId": "far="})");
}

} // namespace
} // namespace orvane_yorn::tests
