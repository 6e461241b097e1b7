/*
 * Puts questions to the info panel over its request channels and checks the records that come
 * back, against a server whose lines and answers each test writes itself. Lines spoken with say
 * change the session's rows as news from the server would; the fixture's lines, outcomes and
 * unanswered decide what a question gets. User and channel records are shaped from those rows, and
 * a refresh first asks the server for newer ones. Much of the checking is about order: which of an
 * answer, a later piece of news and a timeout wins. Most tests name clients as u-2 and channels as
 * ch-1, over a small tree with Kim, Me and Lee in it.
 */
#include "features/info/model/client.hpp"
#include "features/info/model/values.hpp"
#include "info/fixture.hpp"
#include "link/refusals.hpp"
#include "session/people.hpp"

namespace orvane_yorn::tests {
namespace {

namespace model = features::info::model;

// Both parsers read the same texts, and 7 is the fallback handed to them, so a 7 in the table
// mostly means that no number was found. The empty text, "+-5" and "inf" give it for both.
TEST(ServerValues, AreReadUpToTheFirstStrangeCharacter)
{
    // The columns are the text, what the whole-number parser makes of it and what the fractional
    // one does. They part where a point or an exponent comes in: "1e3" is 1 for the first, which
    // stops at the e, and 1000 for the second. "-.5" has no digit right behind its sign, so the
    // first falls back to 7 while the second reads -0.5. "1e999" is too large for a double and
    // falls back too. "5e+" has an exponent without digits and stays 5.
    const std::tuple<const char*, std::int64_t, double> cases[] = {
        {"", 7, 7},
        {" -17", -17, -17},
        {"+5-", 5, 5},
        {"12.7abc", 12, 12.7},
        {"1e3", 1, 1000},
        {"5e+", 5, 5},
        {"-.5", 7, -0.5},
        {"+-5", 7, 7},
        {"inf", 7, 7},
        {"1e999", 1, 7},
        {"0x10", 0, 0},
        {"1.", 1, 1},
        {"-9223372036854775808", 7, -0x1p63},
    };
    for (const auto& [text, whole, fraction] : cases) {
        EXPECT_EQ(leading_num(text, 7), whole) << text;
        EXPECT_EQ(model::parse_float(text, 7), fraction) << text;
    }
}

TEST_F(Info, AClientsRecordIsShapedFromItsRow)
{
    // Group 6 gets a name here and group 7 does not, so the record below shows "Admin" and the
    // bare number "7". The empty entry between the two commas is dropped.
    say("notifyservergrouplist sgid=6 name=Admin");
    // A badge is an id, a name and a picture type, parted by colons, and reading starts behind
    // "dvk=". "4:Gold_Member:.JPEG" becomes badge-4.jpg with a space for the underscore. "2.5:x"
    // has no whole id and is dropped, as is the empty entry. "1e1" counts as 10, its name "_"
    // leaves nothing to show and gives "Badge 10", and bmp is replaced by png. The ping of 0.25 is
    // taken as seconds, hence 250.
    say("notifyclientupdated clid=2 client_servergroups=6,,7 client_channel_group_id=8 client_lastconnected=1000 "
        "client_platform=\\s client_ping=0.25 client_teaforo_id=12 client_teaforo_flags=6 client_is_recording=Yes "
        "client_badges=a:dvk=4:Gold_Member:.JPEG,2.5:x,,1e1:_:bmp");
    // The time passed in is 90061 seconds after the last connect: 86400 + 3600 + 60 + 1, one of
    // each unit in the expected text.
    const json record = model::user_info(*tab, "u-2", 1000 + 90061, "https://forum.orvane.invalid");
    expect_members(record, R"json({"nickname": "Kim", "channelName": "Lobby", "isOwnClient": false, "ping": 250,
        "serverGroups": ["Admin", "7"], "channelGroup": "8", "country": "Unbekannt", "isRecording": true,
        "onlineSince": "1 Tag 1 Stunden 1 Minuten 1 Sekunden", "forumAccount": "Orvane Forum #12 (Stuff) (Premium)",
        "badges": [
          {"id": 4, "name": "Gold Member", "imageUrl": "https://forum.orvane.invalid/uploads/badges/badge-4.jpg"},
          {"id": 10, "name": "Badge 10", "imageUrl": "https://forum.orvane.invalid/uploads/badges/badge-10.png"}]})json");
    // A platform of one escaped space counts as not given, so its member is left out instead of
    // being shown blank.
    EXPECT_FALSE(record.contains("platform") || record.contains("databaseId"));
    // Nothing was said of the own client's ping, connect time or channel group. The ping is then
    // null, the other two are the word for unknown.
    expect_members(rig.get("connection:get-user-info", "u-1"),
                   R"({"isOwnClient": true, "ping": null, "onlineSince": "Unbekannt", "channelGroup": "Unbekannt"})");
    // An id nobody has, the id of a channel and an object in place of the text all get null rather
    // than an error.
    for (const json& payload : {json("u-9"), json("ch-1"), json{{"userId", 2}}})
        EXPECT_EQ(rig.get("connection:get-user-info", payload), nullptr);
}

TEST_F(Info, ARecordStaysSmallWhateverTheServerSays)
{
    // Written out in full, 5001 mentions of a name of 15,000 characters would come to some 75
    // million. The record has to stay below 200,000 bytes, though both the groups and the badges
    // repeat one entry thousands of times.
    const std::string name(15'000, 'n');
    say("notifyservergrouplist sgid=6 name=" + name);
    std::string groups = "6", badges = "dvk=1:a:png";
    for (int count = 0; count < 5000; ++count)
        groups += ",6", badges += ",1:a:png";
    say("notifyclientupdated clid=2 client_servergroups=" + groups + " client_badges=" + badges);
    EXPECT_LT(to_text(rig.get("connection:get-user-info", "u-2")).size(), 200'000u);
}

TEST_F(Info, AChannelsRecordIsShapedFromItsRow)
{
    // A limit of 25 is not believed yet: until the server says that the channel is not unlimited,
    // the record shows "unlimited".
    say("notifychanneledited cid=1 channel_maxclients=25");
    expect_members(rig.get("connection:get-channel-info", "ch-1"),
                   R"json({"name": "Lobby", "codec": "Opus Voice (Qualität 6)", "properties": [], "currentClients": 2,
                       "maxClients": "unlimited", "moderated": false})json");
    // This line does not repeat channel_maxclients, so the 25 below comes from the row as the
    // earlier edit left it. The flags work in both directions: permanent=0 yields "Temporär" and
    // unencrypted=0 yields "Verschlüsselt", while a flag that was not mentioned, as before this
    // line, adds no property. Codec 9 has no name and is shown by its number.
    say("notifychanneledited cid=1 channel_codec=9 channel_flag_default=1 channel_flag_permanent=0 "
        "channel_flag_password=1 channel_codec_is_unencrypted=0 channel_flag_maxclients_unlimited=0 "
        "channel_needed_talk_power=5");
    expect_members(rig.get("connection:get-channel-info", "ch-1"),
                   R"json({"codec": "Codec 9 (Qualität 6)", "maxClients": 25, "moderated": true,
                       "properties": ["Standard", "Temporär", "Passwort", "Verschlüsselt"]})json");
}

TEST_F(Info, ThePanelIsToldOfWhatItShows)
{
    // Each case is the chosen node, a line from the server, and how many channel and user events
    // should follow. Three clients entering in one line make one event, not three. A user's record
    // also depends on the channel around it, as it shows the channel's name, so renaming channel 1
    // is told for u-2. Changes to another channel or another client are not told.
    const std::tuple<const char*, const char*, std::size_t, std::size_t> cases[] = {
        {"ch-1", "notifychanneledited cid=2 channel_topic=x", 0, 0},
        {"ch-1", "notifychanneledited cid=1 channel_topic=x", 1, 0},
        {"ch-1", "cid=1 channel_topic=y", 1, 0},
        {"ch-1", "notifycliententerview ctid=2 clid=7|clid=8|clid=9", 1, 0},
        {"u-2", "notifycliententerview ctid=1 clid=7|clid=8|clid=9", 0, 1},
        {"u-2", "notifyclientupdated clid=3 client_away=1", 0, 0},
        {"u-2", "notifyclientupdated clid=2 client_away=1", 0, 1},
        {"u-2", "notifychanneledited cid=1 channel_name=Hall", 0, 1},
        {"u-2", "notifyclientmoved clid=2 ctid=2", 0, 1},
        {"u-2", "initserver aclid=1", 0, 0},
    };
    for (const auto& [node, line, channel_records, user_records] : cases) {
        EXPECT_EQ(rig.get("connection:select-node", node), node);
        // Unlike the fixture's lines, which script answers, rig.lines holds what the panel was
        // told. It is emptied after the selection, so that just the events caused by the case's
        // own line are counted.
        rig.lines.clear();
        say(line);
        // Events may be held back for a moment to gather several changes, so the count is taken
        // after some time has passed.
        pass(200ms);
        EXPECT_EQ(rig.events("connection:on-channel-info-changed").size(), channel_records) << line;
        EXPECT_EQ(rig.events("connection:on-user-info-changed").size(), user_records) << line;
    }
    say("notifyclientupdated clid=2 client_away=0");
    EXPECT_THAT(rig.events("connection:on-user-info-changed"), IsEmpty());
}

TEST_F(Info, ARefreshedClientKeepsItsPlaceAndTheUserTheOwnBadges)
{
    // The answer claims channel 3, yet the record keeps "Lobby": a refresh does not move a client.
    // A key without a value, like the channel group's name here, is known to be empty and differs
    // from one that is missing, which would read "Unbekannt".
    lines["clientinfo"] = {"cid=3 client_version=9 client_badges=dvk=1 client_channel_group_name client_ping=80"};
    // The row for the asked client has to be picked by its clid, otherwise the 99 of client 3
    // would show up. 0.4 is rounded to 0, and this ping goes before the 80 from clientinfo.
    lines["getconnectioninfo"] = {"notifyconnectioninfo clid=1 connection_ping=0.4|clid=3 connection_ping=99"};
    expect_members(rig.get("connection:refresh-user-info", "u-1"),
                   R"({"version": "9", "channelName": "Lobby", "badges": [], "channelGroup": "", "ping": 0})");
    EXPECT_EQ(rig.get("connection:get-user-info", "u-1")["ping"], 0);
    // With this question refused, the ping from clientinfo is what remains, so the second client
    // shows 80. The same badge text yields one badge for this client and none for the own one.
    outcomes["getconnectioninfo"] = denied;
    const json other = rig.get("connection:refresh-user-info", "u-2");
    EXPECT_EQ(other["badges"].size(), 1u);
    EXPECT_EQ(other["ping"], 80);
}

TEST_F(Info, TwoHundredQuestionsAtOnceEachGetTheirOwnRows)
{
    // Holding back both kinds of answer keeps all 200 refreshes open at once, so that a mix-up
    // between them would show.
    unanswered = {"clientinfo", "getconnectioninfo"};
    std::vector<int> calls;
    for (int id = 100; id < 300; ++id) {
        say(fmt::format("notifycliententerview ctid=1 clid={} client_nickname=n", id));
        calls.push_back(rig.begin("connection:refresh-user-info", fmt::format("u-{}", id)));
    }
    // These answer rows carry no clid. Only the question they answer tells whose they are, and the
    // description repeats the id so that a wrong match is visible.
    for (const codec::ParsedCommand& question : rig.server().asked("clientinfo"))
        rig.server().answer(question, {"notifyclientinfo client_description=" + arg(question.row, "clid")});
    for (const codec::ParsedCommand& question : rig.server().asked("getconnectioninfo"))
        rig.server().answer(
            question, {fmt::format("notifyconnectioninfo clid={0} connection_ping={0}", arg(question.row, "clid"))});
    // Client 100 has to come back with description "100" and ping 100, and so on up to 299; calls
    // holds them from index 0, hence the subtraction.
    for (int id = 100; id < 300; ++id)
        expect_members(rig.finish(calls[id - 100]).value(),
                       fmt::format(R"({{"description": "{0}", "ping": {0}}})", id));
}

TEST_F(Info, AQuerysOwnRuleSaysWhichRefusalsKeepItsRows)
{
    lines["playlistlist"] = {"id=5|id=6|id=5"};
    auto list = [&](const char* outcome) {
        outcomes["playlistlist"] = outcome;
        // is_harmless decides which refusals still leave the rows usable, and identity names the
        // key by which repeated rows are recognised. The second id=5 is therefore dropped from the
        // list.
        const link::Command command{
            .name = "playlistlist", .is_harmless = link::is_empty_or_shortened, .identity = {"id"}};
        return rig.loop.wait(tab->ask(command));
    };
    // Both refusals have the same id=1, so the words make the difference: "More data" keeps the
    // rows that came, "partial" turns the whole question into a failure.
    EXPECT_EQ(list("id=1 msg=More\\sdata").value(), (Rows{{{"id", "5"}}, {{"id", "6"}}}));
    EXPECT_FALSE(list("id=1 msg=partial"));
}

TEST_F(Info, ASilentServerDelaysOnlyWhoAskedItAndFiveSecondsAtMost)
{
    unanswered = {"clientinfo", "getconnectioninfo"};
    const int waiting = rig.begin("connection:refresh-user-info", "u-2");
    // While the first call hangs, other requests have to be answered at once, be it with null for
    // an unknown channel or with no error for a command.
    EXPECT_EQ(rig.get("connection:refresh-channel-info", "ch-9"), nullptr);
    EXPECT_EQ(rig.error_of("connection:set-own-channel-commander"), "");
    pass(4900ms);
    // At 4.9 seconds the call is still open and at 5 it is answered. Silence is no error here: the
    // record is made from what the session already knows.
    EXPECT_FALSE(rig.is_answered(waiting));
    pass(100ms);
    ASSERT_TRUE(rig.is_answered(waiting));
    EXPECT_EQ(rig.finish(waiting).value()["nickname"], "Kim");
}

TEST_F(Info, ARefreshedChannelWaitsForADescriptionThatIsNewerThanTheQuestion)
{
    // This description is older than the question, so a refresh that is satisfied too early would
    // return "old".
    say("notifychanneledited cid=2 channel_description=old");
    // From this answer the name is taken, but the parent and the order are not: the tree below
    // keeps Play where Games was, with Chess inside.
    lines["channelinfo"] = {"pid=3 channel_order=9 channel_name=Play"};
    const int renewed = rig.begin("connection:refresh-channel-info", "ch-2");
    // The question has been accepted but no description has come, and after 700 ms the refresh
    // still has to be waiting. News of channel 3 must not end that wait, just that of channel 2.
    pass(700ms);
    say("notifychanneledited cid=3 channel_description=other");
    say("notifychanneledited cid=2 channel_description=new");
    expect_members(rig.finish(renewed).value(), R"({"name": "Play", "description": "new"})");
    EXPECT_EQ(shown_tree(), "Lobby(Kim Me) Play(Chess(Lee))");

    // This time nothing newer comes. The wait runs out and the record carries the description
    // known from before, as it does after a refusal further down.
    const int unchanged = rig.begin("connection:refresh-channel-info", "ch-2");
    pass(800ms);
    EXPECT_EQ(rig.finish(unchanged).value()["description"], "new");
    outcomes["channelgetdescription"] = denied;
    EXPECT_EQ(rig.get("connection:refresh-channel-info", "ch-2")["description"], "new");
    outcomes.clear();
    // A description without a value is an answer too: it empties the text, whereas the refusal
    // above left it alone.
    lines["channelgetdescription"] = {"cid=2 channel_description"};
    EXPECT_EQ(rig.get("connection:refresh-channel-info", "ch-2")["description"], "");
}

TEST_F(Info, ARefreshUndoesNothingThatHappensWhileItWaits)
{
    lines["clientinfo"] = {"notifyclientinfo client_nickname=Kim"};
    lines["channelinfo"] = {"notifychannelinfo channel_name=Games"};
    // The connection question stays open, so the client's refresh is still running when the names
    // change. By then clientinfo and channelinfo have answered with the old names, Kim and Games;
    // merging those rows at the end of the wait would undo Jo and Play.
    unanswered = {"getconnectioninfo"};
    const int client = rig.begin("connection:refresh-user-info", "u-2");
    const int channel = rig.begin("connection:refresh-channel-info", "ch-2");
    pass(100ms);
    say("notifyclientupdated clid=2 client_nickname=Jo");
    say("notifychanneledited cid=2 channel_name=Play");
    pass(2s);
    EXPECT_EQ(rig.finish(client).value()["nickname"], "Jo");
    EXPECT_EQ(rig.finish(channel).value()["name"], "Play");
}

TEST_F(Info, WhatTheServerSaysRightBehindAnAnswerIsNotUndoneByIt)
{
    lines = {{"clientinfo", {"notifyclientinfo clid=2 client_nickname=Kim"}},
             {"channelinfo", {"notifychannelinfo cid=2 channel_name=Games"}},
             {"channelgetdescription", {"notifychanneldescription cid=2 channel_description=x"}}};
    outcomes["getconnectioninfo"] = denied;
    // Runs one request up to its open question, then sends the answer and a newer line with no
    // settling in between. Whoever waits for the answer may thus resume when the news has already
    // been applied, and must not write the older row over it.
    auto newest = [&](const char* question, const char* channel, const json& payload, const char* news) {
        unanswered = {question};
        const int call = rig.begin(channel, payload);
        MadeUpConnection& server = rig.server();
        // For channeledit nothing is scripted, so lines[question] makes an empty entry and the
        // answer has no rows.
        server.answer(server.asked(question).back(), lines[question]);
        server.say(news);
        // Later questions of the same call need answers again, or finishing it would depend on
        // their timeouts.
        unanswered.clear();
        EXPECT_TRUE(rig.finish(call)) << channel;
    };
    newest("clientinfo", "connection:refresh-user-info", "u-2", "notifyclientupdated clid=2 client_nickname=Jo");
    newest("channelinfo", "connection:refresh-channel-info", "ch-2", "notifychanneledited cid=2 channel_name=Play");
    // The edit asks for "Hall" and succeeds, but the server's own word right behind it is "Foyer",
    // and that is the name that has to stay.
    newest("channeledit", "connection:edit-channel", {{"channelId", "ch-1"}, {"name", "Hall"}},
           "notifychanneledited cid=1 channel_name=Foyer");
    rig.loop.settle();
    EXPECT_EQ(shown_tree(), "Foyer(Jo Me) Play(Chess(Lee))");
}

TEST_F(Info, AClientsRowIsNeverSomebodyElses)
{
    unanswered = {"clientinfo"};
    // The question is bound to a person, not just to an id: person_with looks up who has the id
    // now, and the row that comes back is accepted if it fits.
    auto ask = [&](int id) { return session::client_row(*tab, session::person_with(*tab, id)); };
    auto answer = [&](const char* line) {
        rig.server().answer(rig.server().asked("clientinfo").back(), {line});
        rig.loop.settle();
    };
    auto silent = ask(3);
    // This row fits client 3 but is merely said, not sent as the answer to the open question,
    // which stays unanswered.
    say("notifyclientinfo clid=3 client_unique_identifier=lee= client_database_id=33");
    pass(14s);
    auto next = ask(2);
    pass(1s);
    // The first question has waited 14 + 1 seconds and ends without a row. The second is one
    // second old and still open, so the answer below has to reach it and not the one that gave up.
    EXPECT_FALSE(rig.loop.wait(std::move(silent)));
    // Without a clid the unique identifier is enough to show that the row is Kim's.
    answer("notifyclientinfo client_unique_identifier=kim+= client_database_id=22");
    EXPECT_EQ(arg(rig.loop.wait(std::move(next)).value(), "client_database_id"), "22");

    // Three answers that must be turned down: the right id with another person's identifier,
    // another client's id, and a line of a different kind.
    for (const char* line : {"notifyclientinfo clid=2 client_unique_identifier=new= client_database_id=44",
                             "notifyclientinfo clid=3 client_database_id=33", "notifyother clid=2"}) {
        auto asked = ask(2);
        answer(line);
        EXPECT_FALSE(rig.loop.wait(std::move(asked))) << line;
    }
}

TEST_F(Info, AChangedDescriptionIsFetchedOnceWhileItsChannelIsShown)
{
    // The answer itself contains the notice that the description changed. Taking that as a reason
    // to ask again would go round in circles, so one question is all that may be sent.
    lines["channelgetdescription"] = {"notifychanneldescriptionchanged cid=1",
                                      "notifychanneldescription cid=1 channel_description=new"};
    rig.get("connection:select-node", "ch-1");
    // Channel 2 is not the one shown, so its notice leads to no question.
    say("notifychanneldescriptionchanged cid=2");
    say("notifychanneldescriptionchanged cid=1");
    EXPECT_THAT(all_sent(), ElementsAre("channelgetdescription cid=1"));
    // The event goes out after the outbox has rested, not at the moment the description arrives.
    pass(Outbox::usual_rest);
    EXPECT_EQ(last("connection:on-channel-info-changed")["channelInfo"]["description"], "new");

    // Not kept waiting by another channel's.
    unanswered = {"channelgetdescription"};
    // The question for channel 1 stays open from here on. Choosing channel 2 must still let that
    // channel's description be fetched. all_sent hands out what was sent since it was last called,
    // so the first fetch does not appear again.
    say("notifychanneldescriptionchanged cid=1");
    rig.get("connection:select-node", "ch-2");
    say("notifychanneldescriptionchanged cid=2");
    EXPECT_THAT(all_sent(), ElementsAre("channelgetdescription cid=1", "channelgetdescription cid=2"));
}

} // namespace
} // namespace orvane_yorn::tests
