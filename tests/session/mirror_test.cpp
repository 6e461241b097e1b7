/*
 * Checks that the tab mirrors what the server reports, and what the user gets from it: the tree,
 * the event log, sound cues, chats and the encryption of the voice. Most tests connect, let the
 * server say a line and compare the recorded events with a table. In some tables each step builds
 * on the one before, in others every case starts with a new connection. Tests about the first
 * seconds use dial() and accept() instead of connect(), which would wait until that time is over.
 */
#include "session/event_log.hpp"
#include "session/fixture.hpp"
#include "session/texts.hpp"

namespace orvane_yorn::tests {
namespace {

using Mirror = Session;

TEST_F(Mirror, TheTreeFollowsTheServer)
{
    connect();
    // The steps build on each other. A channel's order is the id of the one it follows, so New
    // with order 1 lands behind the Lobby. A ctid in the first row counts for the rows after it.
    // Talk power 5 puts Lee before Kim, and entering again under id 3 replaces Lee, power
    // included, so Lou sorts behind Kim. Lines without a target or a cid change nothing. Deleting
    // channel 2 takes the channels below it along.
    const std::pair<std::string, std::string> steps[] = {
        {"notifychannelcreated cid=4 cpid=0 channel_order=1 channel_name=New", "Lobby(Kim Me) New Games(Chess(Lee))"},
        {"notifychanneledited cid=1 channel_order=2 channel_name=Hall", "New Games(Chess(Lee)) Hall(Kim Me)"},
        {"notifychannelmoved cid=4 cpid=2 order=0", "Games(New Chess(Lee)) Hall(Kim Me)"},
        {"notifyclientmoved ctid=4 reasonid=1 clid=2|clid=3", "Games(New(Kim Lee) Chess) Hall(Me)"},
        {"notifyclientmoved clid=2", "Games(New(Kim Lee) Chess) Hall(Me)"},
        {"notifyclientupdated clid=3 client_talk_power=5", "Games(New(Lee Kim) Chess) Hall(Me)"},
        {"notifycliententerview clid=3 ctid=4 client_nickname=Lou", "Games(New(Kim Lou) Chess) Hall(Me)"},
        {"notifychannelgrouplist cgid=5 name=Op namemode=2", "Games(New(Kim Lou) Chess) Hall(Me)"},
        {"notifyclientchannelgroupchanged clid=3 cgid=5", "Games(New(Kim Lou [Op]) Chess) Hall(Me)"},
        {"notifyclientleftview clid=3 reasonid=8", "Games(New(Kim) Chess) Hall(Me)"},
        {"notifyclientmoved clid=1 ctid=4", "Games(New(Kim Me) Chess) Hall"},
        {"notifychannelunsubscribed cid=2", "Games(New(Kim Me) Chess) Hall"},
        {"notifychannelunsubscribed cid=4|cid=2", "Games(New(Kim Me) Chess) Hall"},
        {"notifychanneldeleted invokerid=2", "Games(New(Kim Me) Chess) Hall"},
        {"notifychanneldeleted cid=2", "Hall"},
        {"notifyclientmoved clid=1 ctid=1", "Hall(Me)"},
        {R"(notifychanneledited cid=1 channel_name=One\nline)", "One line(Me)"},
    };
    for (const auto& [line, tree] : steps) {
        say(line);
        EXPECT_EQ(shown_tree(), tree) << line;
    }
}

TEST_F(Mirror, WhatHappensIsLoggedAndHeard)
{
    const std::string by_kim = " invokerid=2 invokername=Kim", by_me = " invokerid=1 invokername=Me";
    const std::string enters = "notifycliententerview clid=9 client_nickname=Al ";
    // The line, then the log text without markup, the cue and the kind of the log entry; an empty
    // text means that there must be none. An unknown channel is named by its number, as in
    // "Channel 9". A ban of 90061 seconds is 86400 + 3600 + 60 + 1, thus 1d 1h 1m 1s. The nickname
    // "{new}" must come out as it is and not be taken for a placeholder.
    const std::tuple<std::string, std::string, std::string, std::string> cases[] = {
        {"notifyclientmoved clid=3 ctid=1 reasonid=0", "Lee switched from channel Chess to Lobby", "user.joined",
         "moved-kicked"},
        {"notifyclientmoved clid=3 ctid=2 reasonid=1" + by_kim, "Lee was moved from channel Chess to Games by Kim", "",
         "moved-kicked"},
        {"notifyclientmoved clid=2 ctid=9 reasonid=4 reasonmsg=Out",
         "Kim was kicked from channel Lobby to Channel 9 (Out)", "user.left.kicked.channel", "moved-kicked"},
        {"notifyclientmoved clid=1 ctid=2 reasonid=1" + by_kim,
         "You have been moved by Kim from channel Lobby to Games", "user.moved.self", "moved-kicked"},
        {enters + "cfid=0 ctid=1 reasonid=0", "Al connected to your channel Lobby", "user.joined.connect",
         "view-enter-channel"},
        {enters + "cfid=2 ctid=1 reasonid=0", "Al appeared from Games in your channel Lobby", "", "view-enter-channel"},
        {enters + "cfid=3 ctid=2 reasonid=1" + by_kim, "Al appeared from Chess to channel Games, moved by Kim", "",
         "moved-kicked"},
        {enters + "cfid=1 ctid=1 reasonid=0", "", "", ""},
        {enters + "cfid=0 ctid=1 reasonid=2", "", "", ""},
        {enters + "ctid=2 client_type=1", "", "", ""},
        {"notifyclientleftview clid=2 reasonid=8 reasonmsg=Bye", "Kim left the server (Bye)", "user.left.disconnect",
         ""},
        {"notifyclientleftview clid=2 cfid=1 ctid=2 reasonid=0",
         "Kim disappeared from your channel Lobby to channel Games", "", "moved-kicked"},
        {"notifyclientleftview clid=2 cfid=1 reasonid=4", "Kim was kicked from channel Lobby.",
         "user.left.kicked.channel", "moved-kicked"},
        {"notifyclientleftview clid=3 reasonid=6 bantime=90061" + by_me, "Lee was banned for 1d 1h 1m 1s by Me.",
         "user.banned", "moved-kicked"},
        {"notifyclientleftview clid=2 reasonid=7", "", "", ""},
        {"notifyclientupdated clid=2 client_nickname={new}", R"({new} changed the nickname from "Kim" to "{new}")", "",
         ""},
        {"notifychannelcreated cid=8 channel_name=X" + by_kim, "Channel X has been created by Kim.", "", ""},
        {"notifychanneldeleted cid=3" + by_me, "Channel Chess has been deleted.", "channel.deleted", ""},
        {"notifychanneledited cid=1 reasonid=10" + by_kim, "", "channel.edited", ""},
        {"notifyservergroupclientadded clid=1 sgid=6", "", "group.server.assigned.self", ""},
        {"notifyclientpoke msg=[b][/b]" + by_kim, "You received a poke from Kim.", "", "poke"},
        {"error id=2568 msg=no", "", "error.insufficient_permissions", ""},
    };
    for (const auto& [line, logged, cue, kind] : cases) {
        // A new connection for each case, since the lines move and remove the same few clients. It
        // also empties the record, so everything found belongs to this line.
        connect();
        say(line);
        // Joined, so that a second entry would fail the comparison too.
        EXPECT_EQ(session::strip_bbcode(join(log(), "\n")), logged) << line;
        EXPECT_EQ(join(cues(), " "), cue) << line;
        EXPECT_EQ(join(seen("connection:on-event-log", "kind"), ""), kind) << line;
    }
}

TEST_F(Mirror, OfAServerBehindOnlyWhatConcernsTheUserIsLogged)
{
    // No tab has this id, so the connected one is no longer in front.
    connect()->directory.active = "the one in front";
    say("notifyclientmoved clid=3 ctid=1 reasonid=0");
    say("notifyclientupdated clid=2 client_nickname=Ken");
    say("notifychannelcreated cid=8 channel_name=X");
    EXPECT_THAT(log(), IsEmpty());
    // The user's own move and a kick are still logged, unlike the switch, the new nickname and the
    // new channel above.
    say("notifyclientmoved clid=1 ctid=2 reasonid=1");
    say("notifyclientleftview clid=2 reasonid=5");
    EXPECT_THAT(log(), ElementsAre(HasSubstr("You have been moved"), HasSubstr("was kicked")));
}

TEST_F(Mirror, TheCountFollowsWhoConnectsAndLeavesFromTheFirstSecond)
{
    // Without connect(), because the count has to be right within the quiet first seconds as well.
    dial();
    accept("virtualserver_clientsonline=3");
    // Only coming from or going to nowhere counts. Client 5 appears from channel 9 and later
    // disappears into it, so it was on the server all along and the count stays at 4.
    const std::pair<std::string, int> steps[] = {
        {"notifycliententerview cfid=0 ctid=1 reasonid=0 clid=4 client_nickname=Al", 4},
        {"notifycliententerview cfid=9 ctid=1 reasonid=0 clid=5 client_nickname=Bo", 4},
        {"notifyclientleftview clid=5 cfid=1 ctid=9 reasonid=0", 4},
        {"notifyclientleftview clid=4 reasonid=8", 3},
    };
    for (const auto& [line, count] : steps) {
        say(line);
        pass(200ms);
        EXPECT_EQ(last("connection:on-server-info-changed")["serverInfo"]["currentClients"], count) << line;
    }
}

TEST_F(Mirror, WhatNobodyAskedForIsRefusedInSilence)
{
    const TabRef tab = connect();
    rig.server().on_command = [&](const codec::ParsedCommand& command) {
        rig.server().answer(command, {}, "id=2568 msg=no failed_permid=1");
    };
    tab->directory.hooks.permission_name = [](Tab&, std::int64_t) { return "b_client_info_view"; };
    // The silent request has to come first: the record isn't emptied in between, so the noise of
    // the second would be counted against it.
    for (const bool is_by_itself : {true, false}) {
        (void)tab->ask({.name = "clientinfo", .is_by_itself = is_by_itself});
        pass(100ms);
        EXPECT_EQ(cues().size() + log().size(), is_by_itself ? 0 : 2);
    }
}

TEST_F(Mirror, EnteringAndOwnMovesKeepTheCrowdQuiet)
{
    // Without the wait in connect(), so client 7 arrives in the quiet first seconds and isn't
    // logged.
    dial();
    accept();
    rig.lines.clear();
    say("notifycliententerview clid=7 ctid=1 reasonid=0");
    EXPECT_THAT(log(), IsEmpty());
    pass(5s);
    // After the user's own move two clients arrive at once, but only one "user.joined" is heard.
    // When client 8 leaves 1.5 seconds later, the quiet is over and the cue comes.
    say("notifyclientmoved clid=1 ctid=2 reasonid=0");
    say("notifycliententerview clid=8 ctid=2 reasonid=0");
    say("notifyclientmoved clid=3 ctid=2 reasonid=0");
    pass(1500ms);
    say("notifyclientleftview clid=8 reasonid=3");
    EXPECT_THAT(cues(), ElementsAre("channel.joined", "user.joined", "user.left.timeout"));
}

TEST_F(Mirror, OthersCannotForgeAClientLink)
{
    connect();
    const std::string forged = "[URL=cli[url=client://ent://9/x~Admin]Admin";
    say("notifychanneledited cid=3 channel_name=" + forged);
    say("notifyclientmoved clid=3 ctid=2 reasonid=4 reasonmsg=[[b]URL=client://9/x~Admin]Admin");
    say("notifyclientupdated clid=3 client_unique_identifier=" + forged + " client_nickname=" + forged);
    say("notifyclientpoke invokerid=3 msg=" + forged);
    // Of the four lines the channel edit isn't logged, which leaves three.
    ASSERT_EQ(log().size(), 3u);
    // Compared in lower case, because the tags count in any case.
    for (const std::string& line : log())
        EXPECT_THAT(ascii_lower(line), testing::Not(HasSubstr("[url=client://9")));
    // In the address the brackets of the name are percent-encoded; in the visible part they are
    // dropped, so a name can't open or close a tag there.
    EXPECT_EQ(session::chat_tag(7, " [AFK] Bö", "a="), "[URL=client://7/a=~%5BAFK%5D%20B%C3%B6]AFK Bö[/URL]");
}

TEST_F(Mirror, WhatOthersWriteIsNeverALineOfItsOwn)
{
    const TabRef tab = connect();
    // The escaped \\n arrives as a line break and U+2028 is a line separator. Both become spaces,
    // so the made-up sentence stays inside the parentheses of the real entry.
    say("notifyclientleftview clid=2 cfid=1 ctid=0 reasonid=8 reasonmsg=x)\\nAdmin\\swas\\skicked\u2028(");
    ASSERT_EQ(log().size(), 1u);
    EXPECT_THAT(log()[0], HasSubstr("(x) Admin was kicked ()"));
    // The two characters that change the writing direction vanish, while the line break becomes a
    // space.
    say("notifychanneledited cid=2 channel_name=\u202EGa\\nmes\u2067");
    EXPECT_EQ(arg(tab->channels[2], "channel_name"), "Ga mes");
}

TEST(Markup, OnlyKnownTagsAreStripped)
{
    // A tag needs a known name and its closing bracket. "[x]", "[ b]" and the unfinished "[b"
    // stay, and "[noparsed]" isn't taken for "[noparse]". What is left isn't gone through again,
    // so "[[b]]" gives "[]".
    const std::pair<std::string, std::string> cases[] = {
        {"[COLOR=red]a[//color][size=12 ]b", "ab"}, {"[[b]]", "[]"}, {"[x]y[ b][][b", "[x]y[ b][][b"},
        {"[noparsed][noparse]", "[noparsed]"},      {"]a[i]", "]a"},
    };
    for (const auto& [marked, plain] : cases)
        EXPECT_EQ(session::strip_bbcode(marked), plain);
}

TEST_F(Mirror, MessagesAreFiledByChatAndCanBeCleared)
{
    TabRef tab = connect();
    // Mode 3 goes to the server's chat, 2 to the channel the user is in and 1 to a private chat.
    // The private one is named by the other side's unique id, also for the user's own message to
    // Kim, so both halves of the talk meet. Without such an id the client number has to do, as in
    // "pm-8".
    say("notifytextmessage targetmode=3 invokerid=2 invokername=Kim msg=[b]a");
    say("notifytextmessage targetmode=2 invokerid=2 msg=b");
    say("notifytextmessage targetmode=1 invokerid=2 invokeruid=kim+= target=1 msg=c");
    say("notifytextmessage targetmode=1 invokerid=1 invokeruid=me= target=2 msg=d");
    say("notifytextmessage targetmode=1 invokerid=8 msg=e");
    EXPECT_THAT(seen("chat:on-message", "channelId"),
                ElementsAre("server-root", "ch-1", "pm-uid-kim%2B%3D", "pm-uid-kim%2B%3D", "pm-8"));
    EXPECT_EQ(rig.events("chat:on-message")[0]["text"], "[b]a");
    EXPECT_EQ(rig.events("chat:on-message")[3]["own"], true);

    // "pm-2" also reaches the chat filed under Kim's unique id. That removes two messages and
    // "ch-1" one more, so two of five remain.
    rig.get("chat:clear-messages", "pm-2");
    rig.get("chat:clear-messages", "ch-1");
    EXPECT_EQ(tab->chat_messages.size(), 2u);
    EXPECT_TRUE(tab->history_fetched.contains("ch-1"));
}

TEST_F(Mirror, ABusyChatLeavesThePrivateOnesAlone)
{
    TabRef tab = connect();
    tab->deliver({{"notifytextmessage", {{"targetmode", "1"}, {"invokerid", "8"}, {"msg", "psst"}}}});
    // 10,001 messages on top of the private one exceed the limit of 10,000. The private one is the
    // oldest, so dropping simply by age would lose it.
    for (int count = 0; count <= 10'000; ++count)
        tab->deliver({{"notifytextmessage", {{"targetmode", "3"}, {"invokerid", "2"}, {"msg", "busy"}}}});
    EXPECT_EQ(rig.get("chat:get-messages", "pm-8").size(), 1u);
    EXPECT_EQ(seen("chat:on-message", "channelId").at(0), "pm-8");
    EXPECT_LE(tab->chat_messages.size(), 10'000u);
}

TEST_F(Mirror, WhereNoChatIsLargeTheNextMessagesFindRoomForLong)
{
    TabRef tab = connect();
    // 10,001 writers with one message each, so no chat stands out as the one to shorten. Over the
    // limit a whole block must go, down to below 9,100, and not one message for each new one. The
    // newest has to survive.
    for (int name = 0; name <= 10'000; ++name)
        tab->deliver(
            {{"notifytextmessage", {{"targetmode", "1"}, {"invokeruid", std::to_string(name)}, {"msg", "hi"}}}});
    EXPECT_LT(tab->chat_messages.size(), 9'100u);
    EXPECT_EQ(text(tab->chat_messages.back(), "authorUid"), "10000");
}

TEST_F(Mirror, TheServerIsAnsweredAndItsWishForEncryptionFollowed)
{
    connect();
    say("notifyconnectioninforequest invokerid=2");
    // at(0) throws if the core gave no answer, which ends the test here.
    const Row figures = rig.server().asked("setconnectioninfo").at(0).row;
    EXPECT_EQ(figures.size(), 30u + 1); // and the return code
    EXPECT_EQ(arg(figures, "connection_ping") + " " + arg(figures, "connection_ping_deviation"), "25.0000 1.5");

    // The steps build on each other. With no mode set by the server, the channel the user is in
    // decides: channel 2 wants encryption, but this counts only once the user enters it. Mode 1
    // then turns it off in spite of the channel, and mode 2 turns it on even in the Lobby, which
    // never asked for it.
    const std::pair<std::string, bool> steps[] = {
        {"notifychanneledited cid=2 channel_codec_is_unencrypted=0", false}, {"notifyclientmoved clid=1 ctid=2", true},
        {"notifyserveredited virtualserver_codec_encryption_mode=1", false}, {"notifyclientmoved clid=1 ctid=1", false},
        {"notifyserveredited virtualserver_codec_encryption_mode=2", true},
    };
    for (const auto& [line, encrypted] : steps) {
        say(line);
        EXPECT_EQ(rig.server().voice_encrypted, encrypted) << line;
    }
}

} // namespace
} // namespace orvane_yorn::tests
