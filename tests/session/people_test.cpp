/*
 * Checks that a command meant for one person doesn't reach another when it is refused, queued or
 * overtaken by events. Numbers (clid) are given anew when somebody leaves, while an identity
 * (client_unique_identifier) stays, and scripts share the identity of their owner. The user is
 * number 1, Kim is 2 with the identity kim+=, and Lee is 3. A test begins a call, lets the server
 * tell of comings and goings while it is pending, then lets time pass and compares whom the
 * commands were for with what the call answered.
 */
#include "session/fixture.hpp"

namespace orvane_yorn::tests {
namespace {

constexpr const char* flooding = R"(id=524 msg=client\sis\sflooding extra_msg=please\swait\s1\sseconds)";

// A command's way to the server may be long. Meanwhile Kim leaves, and Zoe gets her number.
struct People : Session {
    // The default pace is so high that nothing has to queue; a test that wants a queue passes a
    // low one. The pace is set before connecting, and the answering function after it. Tests with
    // several cases call this again for each, which also puts back an answering function they had
    // removed. It leaves is_flooded as it was.
    void enter(std::size_t commands_in_a_second = 1000)
    {
        rig.app->directory.commands_in_a_second = commands_in_a_second;
        connect();
        rig.server().on_command = [this](const codec::ParsedCommand& command) {
            rig.server().answer(command, {}, is_flooded ? flooding : "id=0 msg=ok");
        };
    }

    // Zoe enters with the number that Kim has just given up but with an identity of her own.
    // Whatever remembers just the 2 would now reach her.
    void replace_kim()
    {
        say("notifyclientleftview cfid=1 ctid=0 reasonid=8 clid=2");
        say("notifycliententerview ctid=1 clid=2 client_nickname=Zoe client_unique_identifier=zoe=");
    }
    // The same identity under a new number: a command that was put off for Kim has to go to 9 from
    // now on.
    void bring_kim_back()
    {
        say("notifycliententerview ctid=1 clid=9 client_nickname=Kim client_unique_identifier=kim+=");
    }

    // Whom the commands of that name were for.
    Texts reached_by(std::string_view command)
    {
        // Refused tries are listed too, in the order of their arrival. A message carries its
        // receiver as target, the other commands as clid.
        Texts numbers;
        for (const codec::ParsedCommand& sent : rig.server().asked(command))
            numbers.push_back(arg(sent.row, command == "sendtextmessage" ? "target" : "clid"));
        return numbers;
    }

    // An empty text stands for success, so one comparison covers both ways a call can end.
    std::string outcome(int call)
    {
        const Reply reply = rig.finish(call);
        return reply ? "" : reply.error().words;
    }

    bool is_flooded = false;
};

TEST_F(People, WhatTheServerPutsOffReachesNobodyElse)
{
    // The refusal has a default, which the deeds without a fifth value take. Kim's chat is named
    // in two ways: by her identity, where %2B and %3D are the encoded + and = of kim+=, and by her
    // number. Both must hold on to the person.
    const struct {
        std::string channel, payload, command, refusal = "Kim is no longer here";
    } deeds[] = {
        {"chat:send-message", R"({"channelId": "pm-uid-kim%2B%3D", "text": "the password"})", "sendtextmessage",
         "The person you are chatting with is not connected"},
        {"chat:send-message", R"({"channelId": "pm-2", "text": "the password"})", "sendtextmessage",
         "The person you are chatting with is not connected"},
        {"connection:poke", R"({"message": "psst"})", "clientpoke"},
        {"connection:kick-client", R"({"reasonId": 5})", "clientkick"},
        {"connection:move-client", R"({"channelId": "ch-2"})", "clientmove"},
        {"connection:set-client-talker", R"({"enabled": true})", "clientedit"},
        {"connection:edit-client-description", R"({"description": "x"})", "clientedit"},
    };
    for (const auto& [channel, payload, command, refusal] : deeds)
        for (const bool returns : {false, true}) {
            SCOPED_TRACE(fmt::format("{} {}", channel, returns));
            enter();
            is_flooded = true;
            // The payload holds what is special to the deed. The number, the identity and the
            // nickname are added to all of them alike.
            json about_kim = json::parse(payload);
            about_kim.update({{"clientId", 2}, {"clientUniqueId", "kim+="}, {"nickname", "Kim"}});
            const int deed = rig.begin(channel, about_kim);
            rig.loop.settle();
            // The first try went out while Kim still had her number. It must have arrived before
            // she is replaced, or the test would say nothing about the repetition.
            EXPECT_THAT(reached_by(command), ElementsAre("2"));
            replace_kim();
            if (returns)
                bring_kim_back();
            is_flooded = false;
            pass(3s);
            // If Kim is back, the repetition goes to 9 and the call succeeds. If not, nothing more
            // is sent and the call fails, though number 2 is in use again.
            EXPECT_EQ(reached_by(command), returns ? Texts({"2", "9"}) : Texts({"2"}));
            EXPECT_EQ(outcome(deed), returns ? "" : refusal);
        }
}

TEST_F(People, WhatWaitsForItsTurnReachesNobodyElse)
{
    enter(10);
    // At ten commands a second these thirty keep the queue filled well beyond the 200 ms after
    // which Kim is replaced. The ban and the poke behind them have not been sent by then.
    for (int count = 0; count < 30; ++count)
        rig.begin("connection:subscribe-channel", {{"channelId", "ch-2"}});
    const int ban =
        rig.begin("connection:ban-client", {{"clientId", 2}, {"clientUniqueId", "kim+="}, {"banIp", false}});
    const int poke = rig.begin("connection:poke", {{"clientId", 2}}); // whoever has the number when it is said
    pass(200ms);
    replace_kim();
    pass(6s);
    EXPECT_EQ(outcome(ban), "");
    // A ban holds for the identity, so it can still be carried out when Kim has gone: it goes out
    // as banadd with her uid instead of banclient with a number that is now Zoe's.
    EXPECT_EQ(arg(rig.server().asked("banadd").at(0).row, "uid"), "kim+=");
    EXPECT_EQ(outcome(poke), "Kim is no longer here");
    for (const char* command : {"banclient", "clientpoke"})
        EXPECT_THAT(reached_by(command), IsEmpty());
}

TEST_F(People, WhoGoesOnWhileAKickWaitsIsNotThrownOutOfTheNextChannel)
{
    enter();
    is_flooded = true;
    // With reason 4 and a channel this is a kick out of ch-1, not off the server. Once Kim has
    // moved on by herself it has lost its purpose, and repeating it would throw her out of channel
    // 2. The one clientkick counted below is the try that was refused before she went.
    const int kick = rig.begin("connection:kick-client",
                               {{"clientId", 2}, {"nickname", "Kim"}, {"reasonId", 4}, {"channelId", "ch-1"}});
    rig.loop.settle();
    say("notifyclientmoved ctid=2 reasonid=0 clid=2");
    is_flooded = false;
    pass(3s);
    EXPECT_EQ(outcome(kick), "Kim is no longer here");
    EXPECT_EQ(reached_by("clientkick").size(), 1u);
}

TEST_F(People, OfSeveralMovesTheNewestCountsAlsoOneBackToWhereTheyStillAre)
{
    // The last value is the number that clientmove must name: 1 for the user, who joins without
    // naming anybody, and 2 for Kim.
    const std::tuple<const char*, json, int> deeds[] = {
        {"connection:join-channel", json::object(), 1},
        {"connection:move-client", {{"clientId", 2}, {"clientUniqueId", "kim+="}}, 2},
    };
    for (const auto& [channel, whom, number] : deeds) {
        enter();
        is_flooded = true;
        // Both are in channel 1 all the time, as the server refuses. If the second move were
        // dropped because it leads to where they already are, the first would be repeated and take
        // them to channel 2.
        for (const char* to : {"ch-2", "ch-1"}) {
            json payload = whom;
            payload["channelId"] = to;
            rig.begin(channel, payload);
        }
        rig.loop.settle();
        is_flooded = false;
        // The refused tries are forgotten here, so that the single line expected below is the
        // repetition: the newest move, and not the older one before it.
        rig.server().lines.clear();
        pass(3s);
        EXPECT_EQ(sent(), fmt::format("clientmove clid={} cid=1", number));
        EXPECT_EQ(rig.server().lines.size(), 1u);
    }
}

TEST_F(People, WhoIsSentElsewhereMeanwhileIsNotMovedWithTheOthers)
{
    enter();
    auto& server = rig.server();
    // Without an answering function both moves stay open, so that the one for Kim alone is newer
    // than the one for the two when the latter is refused.
    server.on_command = nullptr;
    rig.begin("connection:move-clients", {{"clientIds", {2, 3}}, {"channelId", "2"}});
    rig.begin("connection:move-client", {{"clientId", 2}, {"channelId", "1"}});
    rig.loop.settle();
    // The commands are copied before the lines are cleared, since the first of them is still to be
    // answered.
    const std::vector<codec::ParsedCommand> moves = server.asked("clientmove");
    server.lines.clear();
    server.on_command = [&](const codec::ParsedCommand& command) { server.answer(command); };
    server.answer(moves.at(0), {}, R"(id=2568 msg=insufficient\sclient\spermissions)"); // as for one of them
    pass(1s);
    // When the move of several is refused, they are tried one by one. Number 3 is sent to channel
    // 2, while number 2 is left out because her newer move to channel 1 counts.
    EXPECT_THAT(server.lines, ElementsAre(testing::StartsWith("clientmove clid=3 cid=2")));
}

TEST_F(People, OfSeveralWhoAreMovedNobodyTakesThePlaceOfOneWhoHasLeft)
{
    enter();
    is_flooded = true;
    const int move = rig.begin("connection:move-clients", {{"clientIds", {2, 3}}, {"channelId", "2"}});
    rig.loop.settle();
    replace_kim();
    is_flooded = false;
    pass(3s);
    EXPECT_EQ(outcome(move), "Not moved: Kim");
    // The refused move of both shows up once, under its first number 2. The 3 is the repetition,
    // from which Kim has been taken out, so that Zoe stays where she is. The call names Kim
    // although the other one was moved.
    EXPECT_THAT(reached_by("clientmove"), ElementsAre("2", "3"));
    EXPECT_EQ(sent(), "clientmove clid=3 cid=2");
}

TEST_F(People, WhoIsBackBeforeTheServerHasMissedThemIsStillThem)
{
    enter();
    const json answer = {{"channelId", "pm-uid-kim%2B%3D"}, {"text", "hello"}};
    say("notifytextmessage targetmode=1 msg=hi target=1 invokerid=2 invokername=Kim invokeruid=kim+=");
    // With cfid=7 this second connection comes from a channel out of sight, so it was there before
    // and is no return of Kim. The answer still goes to 2, with whom the user was chatting.
    say("notifycliententerview cfid=7 ctid=1 reasonid=0 clid=8 client_nickname=Phone client_unique_identifier=kim+=");
    rig.get("chat:send-message", answer);
    // With cfid=0 somebody has just connected. The same identity under a similar name is taken for
    // Kim herself, and the next answer goes to 9, even though the server hasn't yet said that 2 is
    // gone.
    say("notifycliententerview cfid=0 ctid=1 reasonid=0 clid=9 client_nickname=Kim1 client_unique_identifier=kim+=");
    rig.get("chat:send-message", answer);
    EXPECT_THAT(reached_by("sendtextmessage"), ElementsAre("2", "9"));

    const json kick = {{"clientId", 2}, {"clientUniqueId", "kim+="}, {"nickname", "Kim"}, {"reasonId", 5}};
    rig.get("connection:kick-client", kick); // the one that was clicked
    say("notifyclientleftview cfid=1 ctid=0 reasonid=3 reasonmsg=timeout clid=2");
    // Now that 2 has timed out, the same click has to find Kim by her identity. It goes to 9, her
    // new connection, and not to the phone at 8.
    rig.get("connection:kick-client", kick);
    EXPECT_THAT(reached_by("clientkick"), ElementsAre("2", "9"));
}

// It has its owner's identity. Those who may see such clients are mostly administrators.
TEST_F(People, WhatIsMeantForSomebodyNeverReachesTheirScript)
{
    enter();
    const json answer = {{"channelId", "pm-uid-kim%2B%3D"}, {"text", "hello"}};
    const json kick = {{"clientId", 2}, {"clientUniqueId", "kim+="}, {"nickname", "Kim"}, {"reasonId", 5}};
    // client_type=1 marks a script. The number is filled in by each use, and as the format is not
    // a constant known to the compiler, fmt needs runtime() to accept it.
    const char* script = "notifycliententerview cfid=0 ctid=1 reasonid=0 clid={} client_nickname=backup client_type=1"
                         " client_unique_identifier=kim+=";
    rig.get("chat:choose-partner", {{"channelId", "pm-uid-kim%2B%3D"}, {"clientId", 2}});
    say(fmt::format(fmt::runtime(script), 8));
    say("notifyclientpoke invokerid=8 invokername=backup invokeruid=kim+= msg=done");
    rig.get("chat:send-message", answer);
    say("notifytextmessage targetmode=1 msg=done target=1 invokerid=8 invokername=backup invokeruid=kim+=");
    say(fmt::format(fmt::runtime(script), 9));
    rig.get("chat:send-message", answer);
    // Neither the poke nor the message of script 8 nor the arrival of script 9 has drawn the
    // answers away from 2, the partner who was chosen.
    EXPECT_THAT(reached_by("sendtextmessage"), ElementsAre("2", "2"));

    // While she isn't in sight, it is answered itself.
    say("notifyclientleftview cfid=1 ctid=7 reasonid=0 clid=2");
    // With ctid=7 Kim has gone to a channel out of sight but is still on the server. The script
    // that writes now gets the answer itself, and as soon as Kim is in sight again the next one is
    // hers.
    say("notifytextmessage targetmode=1 msg=done target=1 invokerid=8 invokername=backup invokeruid=kim+=");
    rig.get("chat:send-message", answer);
    say("notifycliententerview cfid=7 ctid=1 reasonid=0 clid=2 client_nickname=Kim client_unique_identifier=kim+=");
    rig.get("chat:send-message", answer);
    // The user's own, always.
    say("notifycliententerview cfid=0 ctid=1 reasonid=0 clid=7 client_type=1 client_unique_identifier=me=");
    say("notifytextmessage targetmode=1 msg=done target=1 invokerid=7 invokername=mine invokeruid=me=");
    rig.get("chat:send-message", {{"channelId", "pm-uid-me%3D"}, {"text", "thanks"}});
    EXPECT_THAT(reached_by("sendtextmessage"), ElementsAre("2", "2", "8", "2", "7"));

    // Nor when she has left, and the server names all who have her identity.
    rig.server().on_command = [&](const codec::ParsedCommand& command) {
        // The server names script 9 as the one holder of the identity, and clientinfo is where it
        // tells that this is a script. A search that stopped at the first answer would take it for
        // Kim.
        if (command.name == "clientgetids")
            rig.server().say("notifyclientids cluid=kim+= clid=9 name=backup");
        if (command.name == "clientinfo")
            rig.server().say("notifyclientinfo clid=9 client_unique_identifier=kim+= client_type=1");
        rig.server().answer(command);
    };
    say("notifyclientleftview cfid=1 ctid=0 reasonid=8 clid=2");
    say("notifyclientleftview cfid=1 ctid=0 reasonid=8 clid=8");
    // Now both the number and the identity match the click, and just the type tells that this is
    // not Kim. The kick has to be refused all the same.
    say(fmt::format(fmt::runtime(script), 2)); // with her number
    EXPECT_EQ(rig.error_of("connection:kick-client", kick), "Kim is no longer here");
    say("notifyclientleftview cfid=1 ctid=0 reasonid=8 clid=2");
    say("notifyclientleftview cfid=1 ctid=7 reasonid=0 clid=9"); // only out of sight
    EXPECT_NE(rig.error_of("chat:send-message", answer), "");
    // Number 9 is no longer in view, so what was known of it can't settle the matter alone. The
    // server's answers must lead to the same refusal.
    EXPECT_EQ(rig.error_of("connection:kick-client", kick), "Kim is no longer here");
    EXPECT_THAT(reached_by("clientkick"), IsEmpty());
}

// Most users can't see it.
TEST_F(People, WhoGoesOutOfSightAfterTheirUnseenScriptHasWrittenGetsTheAnswer)
{
    connect();
    rig.server().on_command = [&](const codec::ParsedCommand& command) {
        // Two connections hold the identity, in two rows parted by "|". Script 8 has not been seen
        // to enter, so the clientinfo of each is what tells them apart: type 1 for 8, type 0 for
        // 2.
        if (command.name == "clientgetids")
            rig.server().say("notifyclientids cluid=kim+= clid=2 name=Kim|cluid=kim+= clid=8 name=backup");
        if (command.name == "clientinfo")
            rig.server().say(fmt::format("notifyclientinfo clid={} client_unique_identifier=kim+= client_type={}",
                                         arg(command.row, "clid"), arg(command.row, "clid") == "8" ? 1 : 0));
        rig.server().answer(command);
    };
    say("notifytextmessage targetmode=1 msg=done target=1 invokerid=8 invokername=backup invokeruid=kim+=");
    say("notifyclientleftview cfid=1 ctid=7 reasonid=0 clid=2");
    rig.get("chat:send-message", {{"channelId", "pm-uid-kim%2B%3D"}, {"text", "hello"}});
    EXPECT_THAT(reached_by("sendtextmessage"), ElementsAre("2"));
}

TEST_F(People, WhereTheServerDoesntSayWhatSomebodysConnectionsAreNoScriptIsTakenForThem)
{
    enter();
    say("notifyclientleftview cfid=1 ctid=0 reasonid=8 clid=2");
    say("notifycliententerview cfid=0 ctid=1 reasonid=0 clid=8 client_type=1 client_unique_identifier=kim+=");
    std::string holders;
    rig.server().on_command = [&](const codec::ParsedCommand& command) {
        if (command.name == "clientgetids")
            rig.server().say("notifyclientids " + holders);
        // The question about a connection is refused, so the type of whoever is not in view stays
        // unknown. Just for 8, which was seen to enter, is it certain.
        rig.server().answer(command, {}, command.name == "clientinfo" ? "id=2568 msg=no" : "id=0 msg=ok");
    };
    // Of 8 alone nobody is left to write to. Of 7 and 8 the known script drops out, and the
    // message goes to 7. Of 6 and 7 either may be the person, so nothing is sent rather than
    // something to the wrong one.
    for (const auto& [now, expected] : {
             std::pair("cluid=kim+= clid=8", "is not connected"), // seen to be a script
             {"cluid=kim+= clid=7|cluid=kim+= clid=8", ""},
             {"cluid=kim+= clid=6|cluid=kim+= clid=7", "out of view"},
         }) {
        holders = now;
        EXPECT_THAT(rig.error_of("chat:send-message", {{"channelId", "pm-uid-kim%2B%3D"}, {"text", "hello"}}),
                    HasSubstr(expected))
            << now;
    }
    EXPECT_THAT(reached_by("sendtextmessage"), ElementsAre("7"));
}

TEST_F(People, WhoHasOnlyGoneOutOfSightIsPokedAndKickedFromTheServer)
{
    connect();
    rig.server().on_command = [&](const codec::ParsedCommand& command) {
        if (command.name == "clientgetids")
            rig.server().say("notifyclientids cluid=kim+= clid=2 name=Kim");
        rig.server().answer(command);
    };
    say("notifyclientleftview cfid=1 ctid=9 reasonid=0 clid=2");
    // Kim has left the view, not the server. Her identity is looked up, the server says that 2 is
    // still hers, and the poke goes out.
    rig.get("connection:poke", {{"clientId", 2}, {"clientUniqueId", "kim+="}, {"message", "psst"}});
    EXPECT_THAT(reached_by("clientpoke"), ElementsAre("2"));
    json kick = {{"clientId", 2}, {"clientUniqueId", "kim+="}, {"nickname", "Kim"}, {"reasonId", 5}};
    rig.get("connection:kick-client", kick);
    kick.update({{"reasonId", 4}, {"channelId", "ch-1"}});
    EXPECT_EQ(rig.error_of("connection:kick-client", kick), "Kim is no longer here"); // perhaps in another channel
    EXPECT_THAT(reached_by("clientkick"), ElementsAre("2"));
}

TEST_F(People, WhoHasOnlyGoneOutOfSightIsPokedAlsoWhereAnswersTakeLong)
{
    connect();
    rig.server().on_command = nullptr;
    say("notifyclientleftview cfid=1 ctid=9 reasonid=0 clid=2");
    rig.begin("connection:poke", {{"clientId", 2}, {"clientUniqueId", "kim+="}, {"message", "psst"}});
    // The order matters: clientinfo is asked about a number that the answer to clientgetids has
    // brought. Each answer takes 1.5 seconds, so the poke has to outlast 3 seconds in all. If a
    // question were not asked by its turn, at(0) would throw.
    for (const auto& [question, told] : {
             std::pair("clientgetids", "notifyclientids cluid=kim+= clid=2 name=Kim"),
             {"clientinfo", "notifyclientinfo clid=2 client_unique_identifier=kim+="},
         }) {
        pass(1500ms);
        rig.server().answer(rig.server().asked(question).at(0), {told});
    }
    rig.loop.settle();
    EXPECT_THAT(reached_by("clientpoke"), ElementsAre("2"));
}

TEST_F(People, ANumberThatWasToldBeforeAPauseIsAskedForAgain)
{
    connect();
    MadeUpConnection& server = rig.server();
    // This answers the newest clientgetids, so such a question must have arrived before it is
    // called.
    auto tell = [&](int number) {
        server.say(fmt::format("notifyclientids cluid=far= clid={} name=Far", number));
        server.answer(server.asked("clientgetids").back());
    };
    server.on_command = nullptr;
    const int message = rig.begin("chat:send-message", {{"channelId", "pm-uid-far%3D"}, {"text", "only for you"}});
    rig.begin("connection:poke", {{"clientId", 3}});
    rig.loop.settle();
    // The refusal of the poke comes first and starts the pause. Number 7 is told during it, when
    // the message can't be sent yet, and is out of date by the time it can.
    server.answer(server.asked("clientpoke").back(), {}, flooding);
    tell(7);
    // Whoever asks after the pause hears 8. Had the message relied on the earlier answer, it would
    // have gone to 7, who may be somebody else by now.
    server.on_command = [&](const codec::ParsedCommand& command) {
        command.name == "clientgetids" ? tell(8) : server.answer(command);
    };
    pass(3s);
    EXPECT_EQ(outcome(message), "");
    EXPECT_THAT(reached_by("sendtextmessage"), ElementsAre("8"));
}

TEST_F(People, AMessageThatWasPutOffIsNotSaidInTheChannelToWhichTheUserHasGone)
{
    // The user leaves channel 1 in two ways: moved by Lee, which the server tells at once, or by a
    // join that is not yet answered when the message is refused. Both must keep the message from
    // being repeated.
    for (const bool is_told_late : {false, true}) {
        enter();
        rig.server().on_command = nullptr;
        const int message = rig.begin("chat:send-message", {{"channelId", "ch-1"}, {"text", "the team's secret"}});
        if (is_told_late)
            rig.begin("connection:join-channel", {{"channelId", "ch-2"}});
        else
            say("notifyclientmoved ctid=2 reasonid=1 clid=1 invokerid=3 invokername=Lee");
        rig.loop.settle();
        rig.server().answer(rig.server().asked("sendtextmessage").at(0), {}, flooding);
        pass(3s);
        // The one message is the first try, sent while the user was still in ch-1. A repetition
        // would be heard in channel 2.
        EXPECT_EQ(reached_by("sendtextmessage").size(), 1u);
        EXPECT_EQ(outcome(message), "You are not in this channel. Messages only reach your own");
    }
}

TEST_F(People, WhoGoesOnToAThirdChannelIsNotHeardThereByTheSecond)
{
    enter();
    rig.server().on_command = nullptr;
    for (const char* channel : {"ch-2", "ch-3"})
        rig.begin("connection:join-channel", {{"channelId", channel}});
    rig.loop.settle();
    // The server confirms the first join, but the one to ch-3 is still on its way. The user counts
    // as being in channel 2, yet a message sent now might arrive after the next move and be heard
    // in the third channel, so it is refused.
    say("notifyclientmoved ctid=2 reasonid=0 clid=1");
    rig.server().answer(rig.server().asked("clientmove").at(0));
    rig.loop.settle();
    EXPECT_EQ(outcome(rig.begin("chat:send-message", {{"channelId", "ch-2"}, {"text", "the team's secret"}})),
              "You are not in this channel. Messages only reach your own");
    EXPECT_THAT(reached_by("sendtextmessage"), IsEmpty());
}

TEST_F(People, ATextForTheChannelThatIsBeingEnteredWaitsForTheServersWord)
{
    for (const bool is_let_in : {true, false}) {
        enter();
        rig.server().on_command = nullptr;
        rig.begin("connection:join-channel", {{"channelId", "ch-2"}});
        const int message = rig.begin("chat:send-message", {{"channelId", "ch-2"}, {"text", "hello"}});
        rig.loop.settle();
        // Nothing is sent yet: until the join is answered, the text might be heard in the channel
        // the user is about to leave.
        EXPECT_THAT(reached_by("sendtextmessage"), IsEmpty());
        if (is_let_in)
            say("notifyclientmoved ctid=2 reasonid=0 clid=1");
        rig.server().answer(rig.server().asked("clientmove").at(0), {},
                            is_let_in ? "id=0 msg=ok" : "id=768 msg=denied");
        rig.loop.settle();
        EXPECT_EQ(reached_by("sendtextmessage").size(), is_let_in ? 1u : 0u);
        // Just the refused case is asked for its outcome. In the other one the message has been
        // sent, but nobody here answers it.
        if (!is_let_in)
            EXPECT_EQ(outcome(message), "You are not in this channel. Messages only reach your own");
    }
}

TEST_F(People, WhatTheServerTellsOfSomebodyIsNotTakenForWhoeverHasTheirNumber)
{
    enter();
    is_flooded = true;
    // The clientinfo for number 2 is refused at first, and while it waits Zoe takes the 2 and Kim
    // comes back as 9.
    const int look = rig.begin("connection:refresh-user-info", {{"userId", "u-2"}});
    rig.loop.settle();
    replace_kim();
    bring_kim_back();
    rig.server().on_command = [this](const codec::ParsedCommand& command) {
        if (command.name == "clientinfo" && arg(command.row, "clid") == "9")
            rig.server().say("notifyclientinfo clid=9 client_unique_identifier=kim+= client_description=boss");
        rig.server().answer(command);
    };
    pass(3s);
    EXPECT_EQ(rig.finish(look).value()["uniqueId"], "zoe=");
    const auto& clients = rig.app->directory.active_tab()->clients;
    // What the server tells of Kim is filed under 9, her new number. Zoe's entry keeps her own
    // identity, though the question began when 2 was still Kim's.
    EXPECT_EQ(arg(clients[2], "client_unique_identifier"), "zoe=");
    EXPECT_EQ(arg(clients[9], "client_description"), "boss");
}

// The server tells of nobody who leaves out of sight, so it is asked again before each sending.
TEST_F(People, WhoeverIsOutOfSightIsLookedForAgainWhenAMessageWasPutOff)
{
    enter();
    std::string holder = "7";
    rig.server().on_command = [&](const codec::ParsedCommand& command) {
        // With an empty holder the question is answered without naming anybody, as if the person
        // had left the server.
        if (command.name == "clientgetids" && !holder.empty())
            rig.server().say("notifyclientids cluid=far= clid=" + holder);
        // Just the message is refused, so the search for its receiver gets through even during the
        // flood.
        const bool is_refused = command.name == "sendtextmessage" && is_flooded;
        rig.server().answer(command, {}, is_refused ? flooding : "id=0 msg=ok");
    };
    // In the first case the number changes from 7 to 8 during the pause, and the repetition
    // follows it. In the second nobody is found any more, so 7 is not tried again and the call
    // ends with an error.
    for (const auto& [later, reached] : {std::pair("8", Texts({"7", "8"})), {"", {"7"}}}) {
        holder = "7";
        is_flooded = true;
        rig.server().lines.clear();
        const int message = rig.begin("chat:send-message", {{"channelId", "pm-uid-far%3D"}, {"text", "psst"}});
        rig.loop.settle();
        holder = later;
        is_flooded = false;
        pass(3s);
        EXPECT_EQ(reached_by("sendtextmessage"), reached);
        EXPECT_EQ(outcome(message).empty(), !holder.empty());
    }
}

} // namespace
} // namespace orvane_yorn::tests
