/*
 * Sends JSON payloads over the "connection:" channels to a scripted server and checks two things:
 * the command lines that reach it and the reply or error text that comes back. What the server
 * says is keyed by command name, with `lines` holding the answer rows and `outcomes` the closing
 * status; both last until a test changes them, so a test may leave one refused for its later
 * calls. Reading all_sent() also empties it, which is why a bare call stands before many steps.
 * Where a reply has to depend on what came before, a test wraps or replaces the server's
 * on_command. The last test works the same way with a web service in place of the voice server.
 */
#include "base/system.hpp"
#include "info/fixture.hpp"
#include "support/web_server.hpp"

namespace orvane_yorn::tests {
namespace {

using Admin = Info;

// Each row is a channel, its payload and the commands expected from it, joined by "; ". It covers
// both how fields are named on the wire and how odd values are brought into range before they are
// sent.
TEST_F(Admin, CommandsSendWhatThePageGives)
{
    // Numbers out of range are corrected, not refused: a duration of -5 is sent as 0, a limit of
    // 10000 as 500, an offset of -1 as 0 and 5000 log lines as 1000. A beginPosition of 250
    // becomes end=249, one before it, and -1 leaves end out. Blanks around an IP are cut off, but
    // in tokens, messages and descriptions they are kept and travel as \s. The first row has two
    // commands because a ban by IP first looks up the own client, clid=1.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"add-ban", R"({"ip": " 10.0.0.1 ", "durationSeconds": -5})", "clientinfo clid=1; banadd ip=10.0.0.1 time=0"},
        {"add-ban", R"({"name": "a", "uid": "u=", "reason": "x y", "durationSeconds": 3600})",
         R"(banadd name=a uid=u= banreason=x\sy time=3600)"},
        {"delete-ban", R"({"banId": 0})", "bandel banid=0"},
        {"list-ban-triggers", R"({"banId": 4, "limit": 10000, "offset": -1})",
         "bantriggerlist banid=4 offset=0 limit=500"},
        {"list-complaints", R"({"targetDatabaseId": -1})", "complainlist"},
        {"list-complaints", R"({"targetDatabaseId": 17})", "complainlist tcldbid=17"},
        {"add-complaint", R"({"targetDatabaseId": 3, "message": " "})", R"(complainadd tcldbid=3 message=\s)"},
        {"delete-complaint", R"({"targetDatabaseId": 3, "fromDatabaseId": 4})", "complaindel tcldbid=3 fcldbid=4"},
        {"delete-complaints", R"({"targetDatabaseId": 3})", "complaindelall tcldbid=3"},
        {"edit-privilege-key", R"({"token": "t", "description": " d", "deleteActionIds": [3, 0, -1, "5", 4.9]})",
         R"(tokenedit token=t token_description=\sd|action_id=3|action_id=4)"},
        {"delete-privilege-key", R"({"token": " t"})", R"(tokendelete token=\st)"},
        {"create-temporary-server-password",
         R"({"password": "p", "durationSeconds": 60, "description": " d ", "channelId": -2})",
         R"(servertemppasswordadd pw=p desc=\sd\s duration=60 tcid=0 tcpw)"},
        {"delete-temporary-server-password", R"({"password": "p"})", "servertemppassworddel pw=p"},
        {"delete-query", R"({"username": " q"})", R"(querydelete client_login_name=\sq)"},
        {"delete-client-db", R"({"clientDatabaseId": 12})", "clientdbdelete cldbid=12"},
        {"send-offline-message", R"({"recipientUid": "u", "subject": "s", "message": "m"})",
         "messageadd cluid=u subject=s message=m"},
        {"delete-offline-message", R"({"id": "12"})", "messagedel msgid=12"},
        {"view-server-log", R"({"lines": 5000, "instance": true, "beginPosition": 250})",
         "logquery limit=1000 instance=1 end=249"},
        {"view-server-log", R"({"beginPosition": -1})", "logquery limit=100 instance=0"},
        {"get-permission-overview", R"({"clientDatabaseId": 5, "channelId": -3})", "permoverview cldbid=5 cid=0"},
    };
    for (const auto& [channel, payload, command] : cases) {
        // Drops what the row before has sent, so that the comparison below sees this call's
        // commands alone.
        all_sent();
        rig.get(std::string("connection:") + channel, json::parse(payload));
        const Texts sent = all_sent();
        // Both sides are cut at the first pipe of the expected text, so of a command with several
        // rows the first is compared. Without a pipe find() gives npos and substr() keeps the
        // whole text.
        EXPECT_EQ(join(sent, "; ").substr(0, std::string(command).find('|')),
                  std::string(command).substr(0, std::string(command).find('|')))
            << channel;
    }
}

// Each payload here must be turned down before anything goes to the server, and the error has to
// name the field or the choice that is missing.
TEST_F(Admin, NothingIsSentThatLacksWhatItNeeds)
{
    // The limits differ by field: banId 0 is accepted in the test above and -1 is not, while
    // clientId must not be 0 even as text. An offline message's id has to be text, so the number 7
    // is refused. The login " ab " has four characters but two once trimmed, which is below the
    // minimum of three.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"add-ban", R"({"reason": "x", "uid": " "})", "A ban needs a name, unique ID, IP or hardware ID"},
        {"delete-ban", R"({"banId": -1})", "Invalid request (Ungültiger Wert: banId)"},
        {"ban-client", R"({"clientId": "0"})", "Invalid request (Ungültiger Wert: clientId)"},
        {"ban-client", R"({"clientId": 2, "banUid": false, "banIp": false, "banHwid": false})",
         "Please choose at least one kind of ban"},
        {"delete-complaint", "{}", "Invalid request (Ungültiger Wert: targetDatabaseId)"},
        {"create-privilege-key", R"({"type": 2})", "Invalid request (Ungültiger Wert: type)"},
        {"create-privilege-key", R"({"type": 0})", "Invalid request (Ungültiger Wert: groupId)"},
        {"create-temporary-server-password", "{}", "Invalid request (Ungültiger Wert: password)"},
        {"create-query", R"({"username": " ab "})", "Please enter a valid username (3–64 characters)."},
        {"get-offline-message", R"({"id": 7})", "Invalid request (Ungültiger Wert: id)"},
        {"send-offline-message", "{}", "Invalid request (Ungültiger Wert: recipientUid)"},
        {"get-permission-overview", R"({"clientDatabaseId": "abc"})",
         "Invalid request (Ungültiger Wert: clientDatabaseId)"},
    };
    // Emptied once before the loop and read once after it, so a command sent by whichever row
    // makes the last check fail.
    all_sent();
    for (const auto& [channel, payload, text] : cases)
        EXPECT_EQ(rig.error_of(std::string("connection:") + channel, json::parse(payload)), text) << channel;
    EXPECT_THAT(all_sent(), IsEmpty());
}

// Takes each list through three rounds: rows from the server, an empty result and a refusal. The
// first must give exactly the shown JSON, the second an empty list without an error, the third an
// error.
TEST_F(Admin, ListsAreShapedFromTheServersRows)
{
    // `answer` is the raw text the server gives to `command`, and `shown` is the whole reply
    // expected for it, compared as parsed JSON so that the order of members doesn't matter.
    struct Case {
        const char *channel, *payload, *command, *answer, *shown;
    };
    // Rows without a usable key are left out: the ban without a banid and the login without a
    // value. A banid of 0 counts as one, and of two rows with banid 7 the first is kept. In the
    // permissions 32773, which is 32768 + 5, comes out as permission 5 with granted set, while 6
    // stays 6 without it. Log times are milliseconds in UTC, so 1700000000123 reads 22:13:20.123,
    // a line break in a name becomes a blank, and lastPosition is the timestamp of the last row.
    const Case cases[] = {
        {"list-bans", "{}", "banlist",
         R"(notifybanlist banid=7 ip=1.2.3.4 time=60 created=5 invokername=Kim|banid=7 ip=9|name=x|banid=0 reason=r)",
         R"([{"banId": 7, "created": 5, "durationSeconds": 60, "invokerName": "Kim", "ip": "1.2.3.4", "reason": ""},
             {"banId": 0, "durationSeconds": 0, "reason": "r"}])"},
        {"list-ban-triggers", R"({"banId": 1})", "bantriggerlist",
         "notifybantriggerlist client_nickname=A connection_client_ip=1.1.1.1 timestamp=9",
         R"([{"hardwareId": "", "ip": "1.1.1.1", "nickname": "A", "timestamp": 9, "uniqueId": ""}])"},
        {"list-complaints", "{}", "complainlist", "notifycomplainlist tcldbid=3 fcldbid=4 fname message=m",
         R"([{"fromDatabaseId": 4, "fromName": "", "message": "m", "targetDatabaseId": 3, "targetName": "Unbekannt",
              "timestamp": 0}])"},
        {"list-temporary-server-passwords", "{}", "servertemppasswordlist",
         "notifyservertemppasswordlist pw_clear=p desc=d nickname=Kim uid=k end=9 tcid=2",
         R"([{"channelId": 2, "creatorName": "Kim", "creatorUid": "k", "description": "d", "end": 9, "password": "p",
              "start": 0}])"},
        {"list-queries", "{}", "querylist", "client_login_name=a\\sb client_bound_server=1|client_login_name",
         R"([{"boundedServer": 1, "username": "a b"}])"},
        {"get-permission-overview", R"({"clientDatabaseId": 5})", "permoverview",
         "notifypermoverview t=1 id1=5 p=32773 v=1.5 n=1|p=6 v=1e3",
         R"([{"granted": true, "id1": 5, "id2": 0, "negated": true, "permissionId": 5, "skip": false, "type": 1, "value": 1.5},
             {"granted": false, "id1": 0, "id2": 0, "negated": false, "permissionId": 6, "skip": false, "type": 0, "value": 1000}])"},
        {"view-server-log", "{}", "logquery",
         R"(notifylogquery timestamp=1700000000123 action=ClientKick invoker_nickname=ad\nmin reason=spam sid=1|timestamp=951782400000 a=b)",
         R"({"fileSize": 0, "lastPosition": 951782400000, "lines":
             ["[2023-11-14 22:13:20.123][ERROR] ClientKick — ad min reason=spam", "[2000-02-29 00:00:00.000][INFO]  a=b"]})"},
    };
    for (const Case& c : cases) {
        const std::string channel = std::string("connection:") + c.channel;
        lines[c.command] = {c.answer};
        EXPECT_EQ(rig.get(channel, json::parse(c.payload)), json::parse(c.shown)) << c.channel;
        // The rows must go as well as the outcome change, or the call would still be given the
        // data of the first round.
        lines[c.command].clear();
        outcomes[c.command] = "id=1281 msg=database\\sempty\\sresult\\sset";
        const json nothing = rig.get(channel, json::parse(c.payload));
        // The server log replies with an object whose `lines` are empty, the others with a plain
        // array, hence the two ways of looking.
        EXPECT_TRUE(nothing.is_array() ? nothing.empty() : nothing["lines"].empty()) << c.channel;
        // This refusal stays in `outcomes` for the rest of the loop. That does no harm as long as
        // no two cases share a command; a second case for the same one would begin refused.
        outcomes[c.command] = denied;
        EXPECT_NE(rig.error_of(channel, json::parse(c.payload)), "") << c.channel;
    }
}

// Deleting something that is no longer there has reached its goal, so these two statuses count as
// success. The last step shows that other refusals of the same command still come through.
TEST_F(Admin, WhatAnotherHasDeletedAlreadyIsGoneWithoutAFailure)
{
    outcomes["bandel"] = "id=1281 msg=database\\sempty\\sresult\\sset";
    outcomes["tokendelete"] = "id=3840 msg=invalid\\sprivilege\\skey";
    EXPECT_EQ(rig.error_of("connection:delete-ban", {{"banId", 7}}), "");
    EXPECT_EQ(rig.error_of("connection:delete-privilege-key", {{"token", "t"}}), "");
    outcomes["bandel"] = denied;
    EXPECT_EQ(rig.error_of("connection:delete-ban", {{"banId", 7}}), "denied");
}

// Editing a ban means adding a new one and then removing the old one, after reading the list again
// to see whether the new one really stands beside it.
TEST_F(Admin, AnEditedBanReplacesTheOldOneOnlyWhenItIsThere)
{
    // In the first row 8 has joined 7, so 7 is deleted. In the second 7 is gone already, and in
    // the third nothing new has appeared, so deleting 7 would leave no ban at all; both end with
    // the reading of the list. In the last two the server goes on refusing banadd. With a changed
    // reason the last command carries the old ban's data, without banreason=x, and the error tells
    // of both refusals.
    const std::tuple<const char*, const char*, const char*, const char*, const char*> cases[] = {
        // after adding, its outcome, the new reason, the answer, what is sent last
        {"banid=7 uid=u|banid=8 uid=u", "id=0 msg=ok", "x", "", "bandel banid=7"},
        {"banid=8 uid=u", "id=0 msg=ok", "x", "", "banlist"},
        {"banid=7 uid=u", "id=0 msg=ok", "x", "", "banlist"},
        {"", "id=1282 msg=duplicate\\sentry", "", "", "banadd uid=u time=0"},
        {"", "id=1282 msg=duplicate\\sentry", "x",
         "This entry already exists\nThe old ban is lifted: This entry already exists", "banadd uid=u time=0"},
    };
    for (const auto& [after, outcome, reason, answer, last_sent] : cases) {
        lines["banlist"] = {"banid=7 uid=u"};
        outcomes["banadd"] = outcome;
        auto& server = rig.server();
        // Each pass wraps the handler of the pass before. As `old` runs first, the earlier passes
        // write their lists before this one does, and the `after` of the current row is the one
        // that remains.
        server.on_command = [&, old = server.on_command](const codec::ParsedCommand& command) {
            old(command);
            if (command.name == "banadd")
                lines["banlist"] = {after};
        };
        EXPECT_EQ(rig.error_of("connection:edit-ban", {{"banId", 7}, {"uid", "u"}, {"reason", reason}}), answer);
        EXPECT_EQ(all_sent().back(), last_sent);
    }
}

// When the old ban can't be deleted, the new one has to be withdrawn, or the person would be left
// with two. The error given is that of the failed deletion.
TEST_F(Admin, ABanThatCannotReplaceTheOldOneDoesNotStayBesideIt)
{
    lines["banlist"] = {"banid=7 uid=u"};
    outcomes["bandel"] = denied;
    auto& server = rig.server();
    server.on_command = [&, old = server.on_command](const codec::ParsedCommand& command) {
        old(command);
        // The list gains 8, the new ban with the same uid, and 9, which belongs to somebody else.
        // The commands below must pick 8 for withdrawal and leave 9 alone.
        if (command.name == "banadd")
            lines["banlist"] = {"banid=7 uid=u|banid=8 uid=u|banid=9 uid=other"};
    };
    all_sent();
    EXPECT_EQ(rig.error_of("connection:edit-ban", {{"banId", 7}, {"uid", "u"}, {"reason", "new"}}), "denied");
    EXPECT_THAT(
        all_sent(),
        ElementsAre("banlist", "banadd uid=u banreason=new time=0", "banlist", "bandel banid=7", "bandel banid=8"));
}

// Some servers refuse a second ban for the same person as a duplicate. The edit then deletes the
// old ban first and repeats the same banadd.
TEST_F(Admin, WhereAPersonHasOneBanOnlyTheOldOneGoesFirst)
{
    lines["banlist"] = {"banid=7 uid=u reason=old"};
    outcomes["banadd"] = "id=1282 msg=duplicate\\sentry";
    auto& server = rig.server();
    server.on_command = [&, old = server.on_command](const codec::ParsedCommand& command) {
        // The refusal is lifted before the deletion is answered, so the second banadd, which waits
        // for that answer, goes through.
        if (command.name == "bandel")
            outcomes.erase("banadd");
        old(command);
    };
    all_sent();
    EXPECT_EQ(rig.error_of("connection:edit-ban", {{"banId", 7}, {"uid", "u"}, {"reason", "new"}}), "");
    EXPECT_THAT(all_sent(),
                ElementsAre("banlist", "banadd uid=u banreason=new time=0", "bandel banid=7",
                            "banadd uid=u banreason=new time=0"));
}

// If the ban to be edited is missing from the list, nothing is added: the edit stops after the one
// banlist and says that the ban has been lifted.
TEST_F(Admin, ABanThatSomebodyElseHasLiftedIsNotMadeAnew)
{
    lines["banlist"] = {"banid=8 uid=other"};
    all_sent();
    EXPECT_THAT(rig.error_of("connection:edit-ban", {{"banId", 7}, {"uid", "u"}, {"reason", "new"}}),
                HasSubstr("lifted"));
    EXPECT_THAT(all_sent(), ElementsAre("banlist"));
}

// An edit creates a new ban whose time starts afresh, so an unchanged duration has to be sent as
// what is left of it.
TEST_F(Admin, ACorrectedReasonDoesNotProlongTheBan)
{
    const std::int64_t day = 86'400, created = now_ms() / 1000 - day;
    lines["banlist"] = {fmt::format("banid=7 uid=u reason=old created={} duration={}", created, 2 * day)};
    // The old ban lasts 172800 seconds and was made 86400 seconds ago. Wanting 172800 again sends
    // the remaining 86400. Wanting 259200 is a real change and is sent in full, and 0 stays 0.
    const std::pair<std::int64_t, std::int64_t> cases[] = {{2 * day, day}, {3 * day, 3 * day}, {0, 0}};
    for (const auto& [wanted, sent] : cases) {
        rig.get("connection:edit-ban", {{"banId", 7}, {"uid", "u"}, {"reason", "new"}, {"durationSeconds", wanted}});
        // The remaining time depends on the clock at the moment of the call, hence the tolerance
        // of 60 seconds.
        EXPECT_NEAR(num(rig.server().asked("banadd").back().row, "time"), sent, 60);
    }
}

// Goes through ban-client from the full set of bans to the cases where data is missing, where the
// address is the user's own and where the server refuses.
TEST_F(Admin, ABannedClientIsBannedByAllThatIsKnownOfIt)
{
    // The hardware ID isn't in this answer, so it has to come from the clientdbfind that follows.
    // The nickname has markup and a dot in it to test both its escaping in the name ban and its
    // plain form in the log.
    lines["clientinfo"] = {"client_unique_identifier=kim+= client_nickname=[b]K.[/b] connection_client_ip=1.1.1.1"};
    lines["clientdbfind"] = {"notifyclientdbfind cldbid=5 client_hwid=H"};
    // A duplicate means that such a ban exists already, so ip, hwid and name are still reported as
    // banned.
    outcomes["banadd"] = "id=1282 msg=duplicate";
    all_sent();
    EXPECT_EQ(rig.get("connection:ban-client",
                      {{"clientId", 2}, {"banName", true}, {"banOwnAddress", true}, {"reason", " r "}}),
              json::parse(R"({"banned": ["uid", "ip", "hwid", "name"], "missing": []})"));
    // The name goes out as a pattern for exactly this nickname: anchored by ^ and $, with brackets
    // and dot escaped. On the wire each of those backslashes is doubled, and \/ is merely the
    // escaped slash.
    EXPECT_THAT(all_sent(),
                ElementsAre("clientinfo clid=2", "clientdbfind pattern=kim+=", "banclient clid=2 time=0 banreason=r",
                            "clientgetids cluid=kim+=", "banadd ip=1.1.1.1 time=0 banreason=r",
                            "banadd hwid=H time=0 banreason=r",
                            R"(banadd name=^\\[b\\]K\\.\\[\/b\\]$ time=0 banreason=r)"));
    EXPECT_EQ(log().back(), "“K.” banned (UID, IP, HWID, NAME)");

    lines.clear();
    lines["clientinfo"] = {"client_nickname=Kim"};
    outcomes.clear();
    // With neither address nor hardware ID known, the ban by uid is still made and the other two
    // are reported as missing, not as a failure.
    EXPECT_EQ(rig.get("connection:ban-client", {{"clientId", 2}})["missing"], json::parse(R"(["ip", "hwid"])"));
    EXPECT_THAT(all_sent(), testing::Contains("banclient clid=2 time=0"));
    // Without the uid nothing is left to ban by, so the call fails after its first lookup.
    EXPECT_NE(rig.error_of("connection:ban-client", {{"clientId", 2}, {"banUid", false}}), "");
    EXPECT_EQ(all_sent().back(), "clientinfo clid=2");
    lines["clientinfo"] = {"connection_client_ip=1.1.1.1"};
    EXPECT_EQ(rig.error_of("connection:ban-client", {{"clientId", 2}, {"banUid", false}}), "bans-own-address");
    EXPECT_EQ(all_sent().back(), "clientinfo clid=1");
    const json payload = {{"clientId", 2}, {"banUid", false}, {"banOwnAddress", true}, {"reason", "r"}};
    EXPECT_EQ(rig.error_of("connection:ban-client", payload), "");
    // An address ban is made without banclient here, so the client is removed by a clientkick of
    // its own, and that comes before the banadd.
    EXPECT_THAT(all_sent(),
                ElementsAre("clientinfo clid=2", "clientkick clid=2 reasonid=5 reasonmsg=r",
                            "banadd ip=1.1.1.1 time=0 banreason=r"));

    outcomes["banclient"] = R"(id=2568 msg=insufficient\sclient\spermissions)";
    EXPECT_NE(rig.error_of("connection:ban-client", {{"clientId", 2}, {"banOwnAddress", true}}), "");
    EXPECT_EQ(all_sent().back(), "banclient clid=2 time=0"); // and neither address nor computer is banned
}

// Adding and editing both stop at the own address until the payload carries banOwnAddress. The
// blank before the address must not hide the match.
TEST_F(Admin, ABanOfTheOwnAddressIsMadeOnlyWhenItIsWanted)
{
    lines["clientinfo"] = {"connection_client_ip=1.1.1.1"};
    json ban = {{"banId", 7}, {"ip", " 1.1.1.1"}};
    for (const char* channel : {"connection:add-ban", "connection:edit-ban"})
        EXPECT_EQ(rig.error_of(channel, ban), "bans-own-address");
    // The lookup of the own client is the last thing sent, so the refusal came before any banadd.
    EXPECT_EQ(all_sent().back(), "clientinfo clid=1");
    ban["banOwnAddress"] = true;
    EXPECT_EQ(rig.error_of("connection:add-ban", ban), "");
    EXPECT_EQ(all_sent().back(), "banadd ip=1.1.1.1 time=0");
}

// Client numbers are given out again once somebody leaves. The ban must follow the person who was
// meant, by their unique ID, and must not hit whoever holds the number now.
TEST_F(Admin, WhoLeavesMeanwhileIsBannedAllTheSameAndWhoeverTakesOverTheClientIdIsNot)
{
    // The server now reports new= under number 2, where kim+= was known. Address and hardware ID
    // of that answer belong to the newcomer, so they count as missing and the ban is made by uid
    // alone.
    lines["clientinfo"] = {"client_unique_identifier=new= connection_client_ip=2.2.2.2"};
    all_sent();
    EXPECT_EQ(rig.get("connection:ban-client", {{"clientId", 2}}),
              json::parse(R"({"banned": ["uid"], "missing": ["ip", "hwid"]})"));
    EXPECT_THAT(all_sent(),
                ElementsAre("clientinfo clid=2", "clientgetids cluid=kim+=", "clientdbfind pattern=kim+=",
                            "clientgetids cluid=kim+=", "banadd uid=kim+= time=0"));

    lines["clientinfo"] = {"client_unique_identifier=kim+= connection_client_ip=1.1.1.1"};
    // Holding back this answer keeps the call open, so that the change of client 2 below falls
    // between its clientinfo and its ban.
    unanswered = {"clientdbfind"};
    const int call = rig.begin("connection:ban-client", {{"clientId", 2}, {"banOwnAddress", true}});
    say("notifyclientleftview cfid=1 ctid=0 clid=2");
    say("notifycliententerview ctid=1 clid=2 client_nickname=Newcomer client_unique_identifier=new=");
    rig.server().answer(rig.server().asked("clientdbfind").back());
    EXPECT_TRUE(rig.finish(call));
    // The address was read while Kim still held the number and may be used. No banclient clid=2 is
    // sent, since that would now hit the newcomer.
    EXPECT_THAT(all_sent(),
                ElementsAre("clientinfo clid=2", "clientdbfind pattern=kim+=", "clientgetids cluid=kim+=",
                            "banadd uid=kim+= time=0", "banadd ip=1.1.1.1 time=0"));

    // Or they leave while the ban is on its way.
    unanswered.clear();
    lines["clientinfo"] = {"client_unique_identifier=new= connection_client_ip=2.2.2.2"};
    // By now client 2 is the newcomer, who is the one meant in this call. Status 512 says that the
    // number is no longer valid, and the ban is then made by banadd with the uid instead.
    outcomes["banclient"] = R"(id=512 msg=invalid\sclientID)";
    EXPECT_EQ(
        rig.get("connection:ban-client", {{"clientId", 2}, {"banHwid", false}, {"banOwnAddress", true}})["banned"],
        json::parse(R"(["uid", "ip"])"));
    EXPECT_THAT(all_sent(),
                ElementsAre("clientinfo clid=2", "banclient clid=2 time=0",
                            "clientgetids cluid=new=", "banadd uid=new= time=0", "banadd ip=2.2.2.2 time=0"));
}

// A client that has left the view may still be on the server. It is then looked up by its unique
// ID, and the number found that way, here 12, is the one that is kicked or banned.
TEST_F(Admin, WhoHasGoneOutOfSightIsThrownOutToo)
{
    const json kim = {{"clientId", 2}, {"clientUniqueId", "kim+="}, {"nickname", "Kim"}, {"banOwnAddress", true}};
    json by_address = kim;
    // Without a ban by uid or hardware ID the address ban is left, which takes a kick of its own
    // to get the client out.
    by_address.update({{"banUid", false}, {"banHwid", false}});
    say("notifyclientleftview cfid=1 ctid=9 reasonid=0 clid=2");
    lines["clientinfo"] = {"client_unique_identifier=kim+= client_nickname=Kim connection_client_ip=1.1.1.1"};
    lines["clientgetids"] = {"notifyclientids cluid=kim+= clid=12 name=Kim"};
    all_sent();
    EXPECT_EQ(rig.get("connection:ban-client", by_address)["banned"], json::parse(R"(["ip"])"));
    EXPECT_THAT(all_sent(),
                ElementsAre("clientgetids cluid=kim+=", "clientinfo clid=12", "clientinfo clid=12",
                            "clientgetids cluid=kim+=", "clientkick clid=12 reasonid=5", "banadd ip=1.1.1.1 time=0"));

    // Nor need their number be known.
    const json uid = {{"clientId", 0}, {"clientUniqueId", "kim+="}, {"banIp", false}, {"banHwid", false}};
    EXPECT_EQ(rig.get("connection:ban-client", uid)["banned"], json::parse(R"(["uid"])"));
    EXPECT_THAT(all_sent(), testing::Contains("banclient clid=12 time=0"));

    // A server that doesn't tell: the ban stands, and nobody says that they are out.
    outcomes["clientgetids"] = R"(id=2568 msg=insufficient\sclient\spermissions)";
    outcomes["clientgetuidfromclid"] = outcomes["clientgetids"];
    lines.clear();
    EXPECT_THAT(rig.error_of("connection:ban-client", kim), HasSubstr("Kim is banned, but may still be here"));
    EXPECT_EQ(all_sent().back(), "banadd uid=kim+= time=0");
}

// Somebody whose old connection hangs may be on the server twice, as 2 and as 12. After the ban on
// 2 the unique ID is looked up again and the other connection is kicked.
TEST_F(Admin, WhoIsBackBesideALostConnectionGoesWithIt)
{
    lines["clientinfo"] = {"client_unique_identifier=kim+= client_nickname=Kim"};
    lines["clientgetids"] = {"notifyclientids cluid=kim+= clid=12 name=Kim"};
    auto& server = rig.server();
    server.on_command = [&, old = server.on_command](const codec::ParsedCommand& command) {
        if (command.name == "banclient")
            server.say("notifyclientleftview cfid=1 ctid=0 reasonid=6 clid=2");
        old(command);
    };
    all_sent();
    rig.get("connection:ban-client", {{"clientId", 2}, {"banIp", false}, {"banHwid", false}});
    EXPECT_THAT(all_sent(),
                ElementsAre("clientinfo clid=2", "banclient clid=2 time=0",
                            "clientgetids cluid=kim+=", "clientinfo clid=12", "clientkick clid=12 reasonid=5"));
}

// One refused ban doesn't stop the ones after it. The error names the kind that failed, and the
// log lists those that were made.
TEST_F(Admin, ABanThatIsRefusedInPartIsCarriedOutInAllOthers)
{
    lines["clientinfo"] = {
        "client_unique_identifier=kim+= client_nickname=Kim connection_client_ip=1.1.1.1 client_hwid=H"};
    auto& server = rig.server();
    server.on_command = [&, old = server.on_command](const codec::ParsedCommand& command) {
        // Sets the status anew for each command before it is answered: a banadd with an ip is
        // refused, one with a hwid accepted.
        outcomes["banadd"] =
            command.row.contains("ip") ? R"(id=2568 msg=insufficient\sclient\spermissions)" : "id=0 msg=ok";
        old(command);
    };
    EXPECT_THAT(rig.error_of("connection:ban-client", {{"clientId", 2}, {"banOwnAddress", true}}),
                HasSubstr("Ban (ip) failed"));
    EXPECT_EQ(all_sent().back(), "banadd hwid=H time=0");
    EXPECT_EQ(log().back(), "“Kim” banned (UID, HWID)");
}

// Keys whose own row names no group get it from a tokenactionlist for that key. This costs one
// command a key, so the number of them is limited.
TEST_F(Admin, KeysWithoutAGroupTakeItFromTheirActions)
{
    // The first key has its group in the row and needs no lookup; its blanks are trimmed to "a".
    // The second is blank and is left out, so 62 rows give 61 keys.
    Texts keys = {"token=\\sa\\s token_id=0 token_id1=6", "token=\\s"};
    for (int key = 0; key < 60; ++key)
        keys.push_back(fmt::format("token=k{} token_type=0", key));
    lines["tokenlist"] = {"notifytokenlist " + join(keys, "|")};
    lines["tokenactionlist"] = {"notifytokenactions action_id=1 action_type=2 action_id1=5|action_id=2 action_type=3 "
                                "action_id1=7 action_id2=12"};
    const json listed = rig.get("connection:list-privilege-keys");
    // 60 keys lack a group, but 50 are asked for. The last one, k59, is therefore listed with
    // groupId 0.
    EXPECT_EQ(rig.server().asked("tokenactionlist").size(), 50u);
    ASSERT_EQ(listed.size(), 61u);
    EXPECT_EQ(
        listed[0],
        json::parse(R"({"token": "a", "tokenId": 0, "type": 0, "groupId": 6, "channelId": 0, "description": ""})"));
    // Of the two actions the second, of action_type 3, supplies the group 7 and the channel 12.
    EXPECT_EQ(listed[1],
              json::parse(R"({"token": "k0", "type": 1, "groupId": 7, "channelId": 12, "description": ""})"));
    EXPECT_EQ(listed[60]["groupId"], 0);
    outcomes["tokenactionlist"] = "id=2568 msg=insufficient\\sclient\\spermissions";
    EXPECT_EQ(rig.get("connection:list-privilege-keys").size(), 61u);
    // The count goes on from the 50 above: one refused lookup is enough to end the asking, and the
    // keys are listed without their groups.
    EXPECT_EQ(rig.server().asked("tokenactionlist").size(), 51u);
}

// Covers the answer to a new key as well as the two ways in which a key can fail: a server that
// accepts the command but returns no token, and one that doesn't know the key to be used.
TEST_F(Admin, ANewKeyIsToldAndARefusedOneIsRecognised)
{
    lines["tokenadd"] = {"notifytokenadd token=new"};
    const json wanted = {{"type", 0}, {"groupId", 6}, {"channelId", 5}, {"description", " "}};
    EXPECT_EQ(rig.get("connection:create-privilege-key", wanted), json::parse(R"({"token": "new"})"));
    // For type 0 the channel 5 of the payload is replaced by 0, and the blank description is sent
    // as a field without a value.
    EXPECT_EQ(sent(), "tokenadd tokentype=0 tokenid1=6 tokenid2=0 tokendescription");
    lines.clear();
    EXPECT_EQ(rig.error_of("connection:create-privilege-key", wanted), "The server gave no privilege key");
    outcomes["tokenuse"] = "id=3840 msg=invalid\\sprivilege\\skey";
    // The same status counts as success when a key is deleted. Here it has to become an error that
    // can be recognised, as the key was meant to be used.
    EXPECT_EQ(rig.error_of("connection:use-privilege-key", {{"token", "x"}}), "privilege-key-invalid");
}

// The flag may be repeated in later edits of the server, but the user is asked once until a new
// initserver begins the next connection.
TEST_F(Admin, TheUserIsAskedForAKeyOnceAConnection)
{
    auto requests = [&] { return seen("connection:on-privilege-key-requested", "serverName").size(); };
    say("notifyserveredited virtualserver_ask_for_privilegekey=0");
    EXPECT_EQ(requests(), 0u);
    // The flag is read without regard to blanks and case, so " TRUE" asks just as 1 does. The edit
    // after it adds no second request.
    say("notifyserveredited virtualserver_ask_for_privilegekey=\\sTRUE");
    say("notifyserveredited virtualserver_ask_for_privilegekey=1");
    EXPECT_EQ(requests(), 1u);
    say("initserver aclid=1 virtualserver_ask_for_privilegekey=1");
    EXPECT_EQ(requests(), 2u);
    // With a key at hand for this connection there is nothing to ask for, and the count stays at
    // 2.
    tab->privilege_key = "given";
    say("initserver aclid=1 virtualserver_ask_for_privilegekey=1");
    EXPECT_EQ(requests(), 2u);
}

// If the server refuses the first querycreate for lack of permission, the call fetches the own
// database ID by clientinfo and tries again with it.
TEST_F(Admin, WhoMayNotCreateAnyLoginCreatesAnOwnOne)
{
    const std::string refused = "id=2568 msg=insufficient\\sclient\\spermissions";
    lines["clientinfo"] = {"client_database_id=9"};
    Texts outcomes_in_turn;
    // Replaces the usual handler altogether, because two commands of the same name must get
    // different outcomes within one call. A password is given only with a successful querycreate.
    rig.server().on_command = [&, &server = rig.server()](const codec::ParsedCommand& command) {
        std::string outcome = "id=0 msg=ok";
        if (command.name == "querycreate")
            outcome = std::exchange(outcomes_in_turn, Texts(outcomes_in_turn.begin() + 1, outcomes_in_turn.end()))[0];
        server.answer(command,
                      command.name == "querycreate" && outcome == "id=0 msg=ok" ? Texts{"client_login_password=pw"}
                                                                                : lines[command.name],
                      outcome);
    };
    auto create = [&](const Texts& outcomes) {
        outcomes_in_turn = outcomes;
        const Reply reply = rig.call("connection:create-query", {{"username", " bot "}});
        return reply ? to_text(*reply) : reply.error().words;
    };
    EXPECT_EQ(create({refused, "id=0 msg=ok"}), R"({"password":"pw","username":"bot"})");
    EXPECT_EQ(sent(), "querycreate client_login_name=bot cldbid=9");
    EXPECT_THAT(create({refused, "id=1 msg=odd"}), HasSubstr("b_client_query_create_own"));
    // One outcome is enough here: an account that exists already ends the call without a second
    // attempt.
    EXPECT_THAT(create({"id=1 msg=query\\saccount\\salready\\sexists"}), HasSubstr("“bot” already exists"));
}

// Ban numbers can be given out again. The creation time in the payload tells the ban that was seen
// from another one that now has its number.
TEST_F(Admin, ABanThatHasGotTheNumberOfTheOneThatWasMeantStays)
{
    lines["banlist"] = {"notifybanlist banid=7 created=9 duration=0 uid=u reason=harassment"};
    // Number and uid agree with the list, and only created differs, 5 against 9. That must be
    // enough to leave the ban alone.
    const json seen = {{"banId", 7}, {"created", 5}, {"uid", "u"}};
    for (const char* change : {"connection:delete-ban", "connection:edit-ban"})
        EXPECT_THAT(rig.error_of(change, seen), HasSubstr("lifted"));
    EXPECT_TRUE(rig.server().asked("bandel").empty() && rig.server().asked("banadd").empty());
    EXPECT_EQ(rig.error_of("connection:delete-ban", {{"banId", 7}, {"created", 9}}), "");
    EXPECT_EQ(sent(), "bandel banid=7");
}

// Checks how the pages are joined and when the reading ends, and then that two listings don't run
// side by side.
TEST_F(Admin, TheClientDatabaseIsReadInPagesOneListingAtATime)
{
    int clients = 450;
    bool turns_pages = true;
    rig.server().on_command = [&, &server = rig.server()](const codec::ParsedCommand& command) {
        Texts rows;
        const std::int64_t start = turns_pages ? num(command.row, "start") : 0;
        for (std::int64_t id = start; id < std::min<std::int64_t>(clients, start + num(command.row, "duration")); ++id)
            rows.push_back(fmt::format("cldbid={} client_nickname=n", id == 200 ? id : id + 1));
        server.answer(command, {join(rows, "|")}, rows.empty() ? "id=1281 msg=empty" : "id=0 msg=ok");
    };
    EXPECT_EQ(rig.get("connection:list-client-db").size(), 449u);
    // Pages of 200, 200 and 50 rows; the short one shows that the end is reached.
    EXPECT_EQ(rig.server().asked("clientdblist").size(), 3u);
    clients = 9999;
    // 2199 is 2200 rows less the repeated one: a long database is read up to a limit, not to its
    // end at 9999.
    EXPECT_EQ(rig.get("connection:list-client-db", {{"duration", 500}}).size(), 2199u);
    // Now the server ignores `start` and gives the same 200 rows each time. A page that brings
    // nothing new must end the listing.
    turns_pages = false;
    EXPECT_EQ(rig.get("connection:list-client-db").size(), 200u);

    // Without a handler nothing is answered by itself, so the test decides when each request ends.
    rig.server().on_command = {};
    rig.server().lines.clear();
    const int first = rig.begin("connection:list-client-db"), second = rig.begin("connection:list-client-db");
    rig.loop.settle();
    EXPECT_EQ(rig.server().lines.size(), 1u);
    // The first listing fails, and that must still let the waiting one begin; otherwise the second
    // request would not be there to be answered.
    rig.server().answer(rig.server().asked("clientdblist").back(), {}, "id=1 msg=no");
    EXPECT_FALSE(rig.finish(first));
    rig.server().answer(rig.server().asked("clientdblist").back());
    EXPECT_TRUE(rig.finish(second));
}

// The search itself yields only database IDs, and each record is then fetched by clientdbinfo.
TEST_F(Admin, ASearchFetchesTheWholeRecords)
{
    // ID 7 comes twice and must be listed once, 0 is no valid ID, and 8 arrives under another
    // field name that has to be understood too.
    lines["clientdbfind"] = {"notifyclientdbfind cldbid=7|cldbid=7|cldbid=0|client_database_id=8"};
    lines["clientdbinfo"] = {"notifyclientdbinfo client_nickname=\\sA client_lastip=\\s client_created=3"};
    EXPECT_EQ(
        rig.get("connection:find-client-db", {{"pattern", " % "}}),
        json::parse(
            R"([{"clientDatabaseId": 7, "created": 3, "lastConnected": 0, "nickname": " A", "totalConnections": 0, "uniqueId": ""},
                              {"clientDatabaseId": 8, "created": 3, "lastConnected": 0, "nickname": " A", "totalConnections": 0, "uniqueId": ""}])"));
    rig.get("connection:find-client-db", {{"pattern", "u="}, {"byUniqueId", true}});
    EXPECT_THAT(rig.server().lines, testing::Contains(testing::EndsWith(" -uid")));
    lines.clear();
    EXPECT_EQ(rig.get("connection:get-client-db-info", {{"clientDatabaseId", 9}}), nullptr);
}

// A message row has only its sender's unique ID. The names are looked up once for each sender and
// kept for later listings.
TEST_F(Admin, OfflineMessagesCarryTheirSendersNames)
{
    lines["messagelist"] = {"notifymessagelist msgid=1 cluid=a subject=s flag_read=1|msgid=2 cluid=b|msgid=3 cluid=a"};
    // This answer names cluid=a whoever is asked for, so it doesn't fit b, whose unique ID then
    // stands in for the name.
    lines["clientgetnamefromuid"] = {"notifyclientnamefromuid cluid=a name=Ann"};
    const json messages = rig.get("connection:list-offline-messages");
    EXPECT_EQ(
        messages[0],
        json::parse(
            R"({"id": "1", "read": true, "senderName": "Ann", "senderUid": "a", "subject": "s", "timestamp": 0})"));
    EXPECT_EQ(messages[1]["senderName"], "b");
    EXPECT_EQ(rig.get("connection:list-offline-messages"), messages);
    // Two lookups for three messages and two listings: one for a and one for b, which isn't asked
    // for again although it gave no name.
    EXPECT_EQ(rig.server().asked("clientgetnamefromuid").size(), 2u);

    EXPECT_EQ(rig.error_of("connection:get-offline-message", {{"id", "7"}}), "Offline message not found");
    // A message that couldn't be fetched must not be marked as read. The flag is set once the text
    // has arrived.
    EXPECT_THAT(rig.server().asked("messageupdateflag"), IsEmpty());
    lines["messageget"] = {"notifymessage cluid=a message=Hello"};
    expect_members(rig.get("connection:get-offline-message", {{"id", "7"}}),
                   R"({"id": "7", "read": true, "senderName": "Ann", "message": "Hello"})");
    EXPECT_EQ(rig.server().asked("messageupdateflag").size(), 1u);
}

// A slow name lookup must not hold up the list. After a while it is given with the unique ID in
// place of the name and marked incomplete.
TEST_F(Admin, OfflineMessagesAreListedBeforeAllNamesAreKnown)
{
    lines["messagelist"] = {"notifymessagelist msgid=1 cluid=a"};
    lines["clientgetnamefromuid"] = {"notifyclientnamefromuid cluid=a name=Ann"};
    auto& server = rig.server();
    std::optional<codec::ParsedCommand> late;
    server.on_command = [&, old = server.on_command](const codec::ParsedCommand& command) {
        if (command.name == "clientgetnamefromuid")
            late = command;
        else
            old(command);
    };
    const int call = rig.begin("connection:list-offline-messages");
    rig.loop->advance(2s);
    expect_members(rig.finish(call).value()[0], R"({"senderName": "a", "incomplete": true})");
    // The late answer is still of use: the next listing has the name without asking a second time.
    server.answer(late.value(), lines["clientgetnamefromuid"]);
    rig.loop->advance(1s);
    EXPECT_EQ(rig.get("connection:list-offline-messages")[0]["senderName"], "Ann");
    EXPECT_EQ(server.asked("clientgetnamefromuid").size(), 1u);
}

// Holds the web server in a base of its own. Bases are built in the order in which they are
// listed, so the service is there when the constructor of Session asks for its address, and it is
// destroyed after Session.
struct NicknameService {
    WebServer service;
};

struct ServerNicknames : NicknameService, Session {
    ServerNicknames()
        : Session([this](orvane_yorn::Setup& setup) { setup.services["nicknames"] = service.address(); })
    {
    }

    const std::string path = "/api/server-nickname.php";
};

// Follows the nickname calls from the checks made before any request, through the reading of a
// loosely typed answer, to the failures of the service.
TEST_F(ServerNicknames, OfTheOwnAccountLeadToTheirServersAtOnce)
{
    const json wanted = {{"nickname", "Clan"}, {"host", "v.example"}, {"port", "9988"}, {"targetType", "domain"}};
    EXPECT_EQ(rig.error_of("server-nicknames:create", wanted), "Managing server nicknames needs a forum login");
    // There is still no login at this point, yet the error is about the payload: its checks come
    // before the one for the login.
    EXPECT_EQ(rig.error_of("server-nicknames:create", {}), "Invalid request (Ungültiger Zieltyp)");
    EXPECT_EQ(rig.error_of("server-nicknames:update", {{"id", 0}}), "Invalid request (Ungültige Server-Nickname-ID)");
    EXPECT_THAT(service.requests(), IsEmpty());

    // The token is blank, so the auth_key is used instead, trimmed to the "T" that is expected in
    // the header below.
    rig.app->store.write("forum.json", {{"token", " "}, {"raw", {{"auth_key", " T "}}}});
    // The answer is accepted for its "ok" although its status is 500. Numbers may come as text or
    // with fractions, so "12.7" becomes 12 and 7.9 becomes 7. targetType takes precedence over
    // target_type, the entry without a host is left out, and the missing expiryDays is filled in
    // with 30.
    service.serve(path, R"({"ok": true, "max": 7.9, "items": [{"id": "12.7", "nickname": "Clan", "host": "v.example",
        "port": "9988", "target_type": "domain", "targetType": "ip"}, {"id": 3, "nickname": "x", "host": null, "port": 1}]})",
                  500);
    EXPECT_EQ(rig.get("server-nicknames:create", wanted),
              json::parse(R"({"items": [{"id": 12, "nickname": "Clan", "host": "v.example", "port": 9988,
                  "targetType": "ip"}], "max": 7, "expiryDays": 30})"));
    EXPECT_THAT(service.requests().at(0).headers, testing::Contains("X-Forum-Auth: T"));
    // The name is found without regard to case and outer blanks, and the reply has it as it was
    // typed, trimmed.
    EXPECT_EQ(rig.get("server-nicknames:resolve", {{"nickname", " CLAN "}}),
              json::parse(R"({"nickname": "CLAN", "host": "v.example", "port": 9988, "targetType": "domain"})"));

    // The list after a change needn't come: the change has been made.
    service.serve(path + R"( {"action":"list"})", "", 503);
    EXPECT_EQ(rig.get("server-nicknames:create", wanted), json());
    EXPECT_EQ(rig.error_of("server-nicknames:list"), "Server nickname service: error (503)");
    // An empty object has no "ok" and therefore counts as a failure, even though the request
    // itself went through.
    service.serve(path, "{}");
    EXPECT_EQ(rig.error_of("server-nicknames:delete", {{"id", 3}}), "The server nickname could not be deleted");
    EXPECT_EQ(rig.error_of("server-nicknames:resolve", {{"nickname", "other"}}), "Server nickname “other” not found");
}

} // namespace
} // namespace orvane_yorn::tests
