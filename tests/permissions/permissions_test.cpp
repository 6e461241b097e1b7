/*
 * Runs requests on the permissions channels against a scripted server and checks the commands that
 * go out, the JSON or error text that comes back and the events that the page gets. A test first
 * puts rows into lines, or refusals into outcomes and unanswered, because the client may ask for
 * them as soon as a request or a pushed line arrives. Then say() brings in what the server sends
 * by itself and pass() lets time go by, which the delayed questions and events need. The commands
 * and events sent are kept on record, so a test empties that record before the step it wants to
 * measure.
 */
#include "info/fixture.hpp"

namespace orvane_yorn::tests {
namespace {

// Permission 32770 is 32768 + 2: it isn't a permission of its own but the grant of permission 2.
// The group_id_end marks after rows 2 and 3 end the chapters that the catalog test expects. Tests
// that count permissions therefore get 3, not 4.
struct Permissions : Info {
    void SetUp() override
    {
        Info::SetUp();
        lines["permissionlist"] = {"notifypermissionlist permid=1 permname=b_channel_create_permanent permdesc=Create"
                                   "|permid=2 permname=i_channel_join_power|group_id_end=2"
                                   "|permid=3 permname=b_serverinstance_modify_templates|group_id_end=9"
                                   "|permid=32770 permname=i_needed_modify_power_channel_join_power"};
    }

    // What was asked beside the list of permissions.
    Texts sent_since()
    {
        // Reading the commands also empties the record, so a call whose result is dropped serves
        // as a fresh start. Only the bare permissionlist command is taken out, since it may be
        // sent at a time that a test doesn't care about.
        Texts commands = all_sent();
        std::erase(commands, "permissionlist");
        return commands;
    }
};

TEST_F(Permissions, CommandsSendWhatThePageGives)
{
    // The payloads are as loose as a page may send them: the name " a b " is trimmed and then
    // escaped to a\sb, the number "6" may be text, and 75.9 loses its fraction. The text "
    // 4294967295 " is 2^32 - 1, which goes out as the signed number -1. A grant is sent with
    // permskip=0 even if skip was asked for. As i_x isn't in the server's list, the name of its
    // grant is made by putting i_needed_modify_power_ before the whole name.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"rename-group", R"({"target": "channel", "groupId": 5, "name": " a b "})",
         R"(channelgrouprename cgid=5 name=a\sb; channelgrouplist)"},
        {"delete-group", R"({"target": "server", "groupId": "6"})", "servergroupdel sgid=6 force=1; servergrouplist"},
        {"list-group-clients", R"({"groupId": 6})", "servergroupclientlist sgid=6"},
        {"add-group-client", R"({"groupId": 6, "clientDatabaseId": 3})", "servergroupaddclient sgid=6 cldbid=3"},
        {"remove-group-client", R"({"groupId": 6, "clientDatabaseId": 3})", "servergroupdelclient sgid=6 cldbid=3"},
        {"copy-values", R"({"target": "server", "sourceGroupId": 6, "targetGroupId": 7})",
         "servergroupcopy ssgid=6 tsgid=7"},
        {"list-values", R"({"kind": "client-channel", "channelId": 2, "clientDatabaseId": 3})",
         "channelclientpermlist cid=2 cldbid=3"},
        {"set-value",
         R"({"subject": {"kind": "channel", "channelId": 2}, "name": "i_x", "mode": "value", "value": 75.9,
             "negated": true})",
         "channeladdperm cid=2 permsid=i_x permvalue=75 permnegated=1 permskip=0"},
        {"set-value",
         R"({"subject": {"kind": "client", "clientDatabaseId": 3}, "name": "i_x", "mode": "value",
             "value": " 4294967295 ", "skip": true})",
         "clientaddperm cldbid=3 permsid=i_x permvalue=-1 permnegated=0 permskip=1"},
        {"set-value",
         R"({"subject": {"kind": "channel-group", "groupId": 5}, "name": "i_x", "mode": "grant", "value": 50,
             "skip": true})",
         "channelgroupaddperm cgid=5 permsid=i_needed_modify_power_i_x permvalue=50 permnegated=0 permskip=0"},
        {"remove-value", R"({"subject": {"kind": "server-group", "groupId": 6}, "name": "b_x", "mode": "value"})",
         "servergroupdelperm sgid=6 permsid=b_x"},
    };
    for (const auto& [channel, payload, commands] : cases) {
        sent_since();
        rig.get(std::string("permissions:") + channel, json::parse(payload));
        // The joined text fixes number and order too, so renaming or deleting a group must be
        // followed by exactly one new reading of the list.
        EXPECT_EQ(join(sent_since(), "; "), commands) << channel;
    }
}

// Numbers alone don't prove which group was meant. The request carries the name that the page had
// shown, and if the server now has another name under that number, the request must end in an
// error that tells the present name.
TEST_F(Permissions, AGroupThatHasGotTheNumberOfTheOneThatWasMeantStays)
{
    lines["servergrouplist"] = {"notifyservergrouplist sgid=6 name=Moderators type=1 savedb=1"};
    const json trial = {{"target", "server"}, {"groupId", 6}, {"seen", "Trial"}};
    EXPECT_THAT(rig.error_of("permissions:delete-group", trial), HasSubstr("“Moderators”"));
    EXPECT_TRUE(rig.server().asked("servergroupdel").empty());
    // Here the name belongs to the source, so it comes as sourceSeen; the target group has no such
    // name in this request.
    const json copy = {{"target", "server"}, {"sourceGroupId", 6}, {"sourceSeen", "Trial"}, {"targetGroupId", 7}};
    EXPECT_THAT(rig.error_of("permissions:copy-values", copy), HasSubstr("“Moderators”"));
    const json from = {{"target", "server"}, {"name", "New"}, {"templateGroupId", 6}, {"seen", "Trial"}};
    EXPECT_THAT(rig.error_of("permissions:create-group", from), HasSubstr("“Moderators”"));
    // One look covers both requests above: neither copying values nor creating from a template may
    // have got as far as servergroupcopy.
    EXPECT_TRUE(rig.server().asked("servergroupcopy").empty());
}

TEST_F(Permissions, NothingIsSentThatLacksWhatItNeeds)
{
    // Some cases also fix the order of the checks: copy-group with an empty name complains of the
    // missing sourceGroupId first, and set-value looks at the name, then the mode, then the value.
    // A name of blanks counts as missing and the ID 0 as invalid. The listing reads kind at the
    // top level, not inside subject, so the first list-values case has an empty kind and nothing
    // follows the colon.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"list-groups", R"("client")", "Invalid request (Ungültiges Gruppenziel: client)"},
        {"create-group", R"({"target": "server", "name": " "})", "Incomplete request (Gruppenname fehlt)"},
        {"create-group", R"({"target": "server", "name": "a", "type": 3})", "Invalid request (Ungültiger Gruppentyp)"},
        {"copy-group", R"({"target": "server", "name": ""})", "Invalid request (Ungültiger Wert für sourceGroupId)"},
        {"add-group-client", R"({"groupId": 6, "clientDatabaseId": 0})",
         "Invalid request (Ungültiger Wert für clientDatabaseId)"},
        {"copy-values", R"({"target": "server", "sourceGroupId": 6, "targetGroupId": 6})",
         "Source and target group must differ"},
        {"list-values", R"({"subject": {"kind": "client"}})", "Invalid request (Ungültiges Berechtigungsziel: )"},
        {"list-values", R"({"kind": "client-channel", "clientDatabaseId": 3})",
         "Invalid request (Ungültiger Wert für channelId)"},
        {"set-value", R"({"subject": {"kind": "channel", "channelId": 2}, "name": ""})",
         "Incomplete request (Berechtigungsname fehlt)"},
        {"set-value", R"({"subject": {"kind": "channel", "channelId": 2}, "name": "a"})",
         "Invalid request (Ungültiger Berechtigungsmodus)"},
        {"set-value", R"({"subject": {"kind": "channel", "channelId": 2}, "name": "a", "mode": "value", "value": "x"})",
         "Invalid request (Ungültiger Berechtigungswert)"},
        {"resolve-client-database-id", R"({"clientId": 0})", "The client's database ID could not be found"},
    };
    // Drops what the set-up has sent, so that the check after the loop sees only what these
    // requests caused.
    all_sent();
    for (const auto& [channel, payload, text] : cases)
        EXPECT_EQ(rig.error_of(std::string("permissions:") + channel, json::parse(payload)), text) << payload;
    EXPECT_THAT(all_sent(), IsEmpty());
}

TEST_F(Permissions, ANewGroupIsTheOneThatTheServerMade)
{
    // A template and an older group have the same name; the user may see templates.
    say("notifyclientneededpermissions permid=3 permvalue=1");
    // Groups 9 and 12 both fit in name and type, and the higher number has to win as the newer
    // one. Group 13 is higher still but has another name.
    lines["servergrouplist"] = {"notifyservergrouplist sgid=4 name=Crew type=0|sgid=9 name=Crew type=1 iconid=-1"
                                "|sgid=12 name=Crew type=1 sortid=3|sgid=13 name=Other type=1"};
    const json wanted = {{"target", "server"}, {"name", "Crew"}};
    EXPECT_EQ(rig.get("permissions:create-group", wanted)["id"], 12);
    EXPECT_THAT(sent_since(), ElementsAre("servergroupadd name=Crew type=1", "servergrouplist"));
    // The answer to the copy names the new group itself. It has to be believed: 9 is expected
    // although the search by name would give 12.
    lines["servergroupcopy"] = {"sgid=9"};
    json copy = wanted;
    copy["sourceGroupId"] = 4;
    // Group 9 has iconid=-1, which the page gets as the unsigned 4294967295. Its row has no
    // sortid, namemode or savedb, so these become 0, 0 and false.
    EXPECT_EQ(rig.get("permissions:copy-group", copy),
              json::parse(R"({"id": 9, "name": "Crew", "type": 1, "iconId": 4294967295, "sortId": 0, "nameMode": 0,
                              "savedb": false})"));
    // The target number 0 asks the server for a new group instead of overwriting one. Type 1 is
    // filled in, as the request gives none.
    EXPECT_EQ(sent_since().at(0), "servergroupcopy ssgid=4 tsgid=0 name=Crew type=1");
    EXPECT_EQ(last("permissions:on-groups-changed"),
              json({{"connectionId", tab->id}, {"target", "server"}, {"reason", "copy"}, {"groupId", 9}}));
    // No row is called Gone, so the new group can't be found after the command has been sent. The
    // text must say that it was created, or the user would try again and get a second one.
    EXPECT_EQ(rig.error_of("permissions:create-group", {{"target", "server"}, {"name", "Gone"}}),
              "The group was created but could not be loaded");
}

TEST_F(Permissions, GroupsComeInTheirOrderAndFollowOtherAdministrators)
{
    auto names = [&] {
        Texts all;
        for (const json& group : rig.get("permissions:list-groups", "server"))
            all.push_back(text(group, "name"));
        return join(all, ",");
    };
    // The sort number comes first, with 0 where it is missing, so the group with -1 leads. Equal
    // ones go by name without regard to case, which puts bar before Foo, and character by
    // character, which puts 10 before 9b. The groups of type 2 and 0 are left out.
    say("notifyservergrouplist sgid=1 name=9b|sgid=2 name=10|sgid=3 name=_x|sgid=4 name=bar|sgid=5 name=Foo|sgid=6 "
        "name=first sortid=-1|sgid=7 name=Query type=2|sgid=8 name=Template type=0");
    EXPECT_EQ(names(), "first,_x,10,9b,bar,Foo");
    pass(1s);

    // The server names those that there are, and says nothing of the deleted one.
    lines["servergrouplist"] = {"notifyservergrouplist sgid=1 name=9b sortid=5|sgid=6 name=first sortid=-1"};
    // Unlike lines, which holds the server's answers, rig.lines is the record of what the page was
    // sent. Emptying it makes the later count start here.
    rig.lines.clear();
    say("notifyservergrouplist sgid=1 name=9b sortid=5|sgid=6 name=first sortid=-1");
    pass(1s);
    EXPECT_EQ(names(), "first,9b");
    EXPECT_THAT(seen("permissions:on-groups-changed", "reason"), ElementsAre("update", "update"));

    // A new one is among those that the server names.
    rig.lines.clear();
    lines["servergrouplist"] = {"notifyservergrouplist sgid=6 name=first sortid=-1|sgid=9 name=Crew"};
    say(lines["servergrouplist"][0]);
    pass(1s);
    EXPECT_THAT(seen("permissions:on-groups-changed", "reason"), ElementsAre("update"));
    // A live reading that is refused falls back to the groups already known, here first and Crew.
    outcomes["servergrouplist"] = denied;
    EXPECT_EQ(rig.get("permissions:list-groups", {{"target", "server"}, {"live", true}}).size(), 2u);
}

TEST_F(Permissions, GroupsThatComeAfterTheEndOfTheAnswerDontLeadToQuestionsWithoutEnd)
{
    const std::string groups = "notifyservergrouplist sgid=6 name=Crew type=1";
    int questions = 0;
    // Every command is answered with its end alone and no rows. The rows follow later as if
    // pushed, which could look like a change by somebody else and lead to the next question.
    rig.server().on_command = [&, &server = rig.server()](const codec::ParsedCommand& command) {
        server.answer(command, {});
        questions += command.name == "servergrouplist";
    };
    say(groups);
    for (int second = 0, answered = 0; second < 60; ++second) {
        pass(1s);
        // The exchange stores the present count and returns the one of the last round, so the rows
        // are sent again only if a new question came in that second.
        if (std::exchange(answered, questions) != questions)
            say(groups);
    }
    // With a question for each late answer the count would grow through all 60 seconds. At least
    // one is needed, or the test would prove nothing.
    EXPECT_THAT(questions, testing::AllOf(testing::Ge(1), testing::Le(10)));
}

TEST_F(Permissions, AValueAndItsGrantAreOneEntryWhateverTheServerCallsThem)
{
    const json group = {{"kind", "server-group"}, {"groupId", 6}};
    const json join_power =
        json::parse(R"({"name": "i_channel_join_power", "value": 5, "negated": false, "skip": true, "granted": 75})");
    // The first form uses names and the second numbers, where 32770 is the grant of 2. The grant
    // is named with the inner i_ here but without it in the permission list. Both forms must fold
    // into the one entry of i_channel_join_power, with 75 as its grant.
    for (const char* rows : {"permsid=i_channel_join_power permvalue=5 permskip=1"
                             "|permsid=i_needed_modify_power_i_channel_join_power permvalue=75",
                             "permid=2 permvalue=5 permskip=1|permid=32770 permvalue=75"}) {
        lines["servergrouppermlist"] = {std::string("notifyservergrouppermlist sgid=6 ") + rows};
        EXPECT_EQ(rig.get("permissions:list-values", group), json::array({join_power})) << rows;
    }
    rig.get("permissions:set-value",
            {{"subject", group}, {"name", "i_channel_join_power"}, {"mode", "grant"}, {"value", 50}});
    // For a known permission the grant goes out under the name that the server's own list has, not
    // under one put together from the prefix.
    EXPECT_THAT(sent(), HasSubstr("permsid=i_needed_modify_power_channel_join_power"));

    outcomes["servergrouppermlist"] = "id=2560 msg=invalid\\sgroup\\sID";
    EXPECT_EQ(
        rig.error_of("permissions:list-values", group),
        "The server did not find server group #6. Reload the list or choose another group. (The server has no such "
        "group)");
}

TEST_F(Permissions, WhatTheTreeShowsOfAGroupChangesAtOnce)
{
    say("notifyservergrouplist sgid=6 name=Crew type=1 sortid=1");
    say("notifyclientupdated clid=2 client_servergroups=6");
    pass(1s);
    rig.lines.clear();
    // Writes a value of group 6 without any pushed line from the server, so whatever changes
    // afterwards comes from the write itself.
    auto set = [&](const char* name, double value) {
        rig.get("permissions:set-value",
                {{"subject", {{"kind", "server-group"}, {"groupId", 6}}},
                 {"name", name},
                 {"mode", "value"},
                 {"value", value}});
    };
    set("i_group_show_name_in_tree", 5);
    EXPECT_EQ(shown_tree(), "Lobby(Kim [Crew] Me) Games(Chess(Lee))");
    set("i_icon_id", -1);
    EXPECT_EQ(arg(tab->server_groups[6], "iconid"), "4294967295");
    set("i_group_sort_id", 9);
    // The row repeats the sort number 9 that the write has already put in place. It is no news,
    // and as the record was emptied before the writes, they mustn't raise the event either.
    lines["servergrouplist"] = {"notifyservergrouplist sgid=6 name=Crew type=1 sortid=9 namemode=2"};
    say(lines["servergrouplist"][0]);
    pass(1s);
    EXPECT_THAT(rig.events("permissions:on-groups-changed"), IsEmpty());
}

TEST_F(Permissions, OwnValuesAreKnownOnceTheServerHasNamedThem)
{
    // The own values come with numbers only. Without an answer to permissionlist they can't be
    // named, so the waiting request has to end with known set to false instead of hanging.
    unanswered = {"permissionlist"};
    say("notifyclientneededpermissions permid=1 permvalue=1|permid=2 permvalue=-1");
    EXPECT_EQ(rig.events("permissions:on-own-changed").size(), 1u);
    const int early = rig.begin("permissions:get-own");
    pass(15s);
    EXPECT_EQ(rig.finish(early).value(), json::parse(R"({"known": false, "values": {}})"));
    // A silent server isn't asked again for a while, so menus open at once.
    all_sent();
    rig.get("permissions:get-own");
    EXPECT_THAT(all_sent(), IsEmpty());

    unanswered.clear();
    // After this pause the list is asked for again. Numbers 1 and 2 then get their names, the
    // value -1 stays signed, and the page is told once more that its values have changed.
    pass(60s);
    rig.lines.clear();
    EXPECT_EQ(
        rig.get("permissions:get-own"),
        json::parse(R"({"known": true, "values": {"b_channel_create_permanent": 1, "i_channel_join_power": -1}})"));
    EXPECT_EQ(rig.events("permissions:on-own-changed").size(), 1u);
    // The error gives only a number; the log must show the name, which is possible now that the
    // list is known.
    say("error id=2568 msg=no failed_permid=1");
    EXPECT_THAT(log(), ElementsAre("no (failed on b_channel_create_permanent)"));

    // A new initserver begins a new session. The names and values of the old one mustn't be
    // carried over, and as the list is now empty, nothing is known.
    say("initserver virtualserver_name=One aclid=1");
    lines["permissionlist"].clear();
    EXPECT_EQ(rig.get("permissions:get-own")["known"], false);
}

TEST_F(Permissions, WhoEntersAGroupMaySeeTheListThatWasRefused)
{
    outcomes["permissionlist"] = "id=2568 msg=no";
    EXPECT_NE(rig.error_of("permissions:get-catalog"), "");
    outcomes.clear();
    // The refusal is remembered: the server would answer by now, but the request still fails. Only
    // entering a group, which may bring new rights, leads to another question.
    EXPECT_NE(rig.error_of("permissions:get-catalog"), "");
    say("notifyservergroupclientadded clid=1 sgid=6");
    EXPECT_EQ(rig.get("permissions:get-catalog")["permissions"].size(), 3u);
}

TEST_F(Permissions, TheCatalogHasChaptersAndAnotherServersOneIsOnlyShown)
{
    const json permissions = json::parse(R"([
        {"id": 1, "name": "b_channel_create_permanent", "description": "Create"},
        {"id": 2, "name": "i_channel_join_power", "description": ""},
        {"id": 3, "name": "b_serverinstance_modify_templates", "description": ""}])");
    // The IDs hold the place, the name and the bounds of a chapter. Global runs from 0 to 2 and
    // takes permissions 1 and 2; Information runs from 2 to 9 and takes permission 3. The second
    // is nested in the first.
    const json chapters = {{{"id", "g-0-Global-0-2"},
                            {"name", "Global"},
                            {"permissions", {permissions[0], permissions[1]}},
                            {"children",
                             {{{"id", "g-1-Information-2-9"},
                               {"name", "Information"},
                               {"permissions", {permissions[2]}},
                               {"children", json::array()}}}}}};
    const json catalog = {{"permissions", permissions}, {"groups", chapters}};
    EXPECT_EQ(rig.get("permissions:get-catalog"), catalog);

    json foreign = catalog;
    foreign["isForeign"] = true;

    // One that names none.
    connect({{"newTab", true}});
    rig.server().on_command = [&](const codec::ParsedCommand& command) {
        rig.server().answer(command, {}, "id=1281 msg=database\\sempty\\sresult\\sset");
    };
    for (int time = 0; time < 2; ++time, pass(1s))
        EXPECT_EQ(rig.get("permissions:get-catalog"), foreign);

    // Another server, with other numbers and without chapters.
    connect({{"newTab", true}});
    // The rows have no permid, so they are counted by place: b_x is 1, custom is 2 and b_z is 3.
    rig.server().on_command = [&](const codec::ParsedCommand& command) {
        rig.server().answer(command, {"notifypermissionlist permname=b_x|permname=custom|permname=b_z"});
    };
    say("notifyclientneededpermissions permid=1 permvalue=1");
    rig.lines.clear();
    // The first request gets the other server's catalog, marked as foreign. Once get-own has
    // brought this server's names, the next request gets its own catalog without the mark.
    EXPECT_EQ(rig.get("permissions:get-catalog"), foreign);
    EXPECT_EQ(rig.get("permissions:get-own")["values"], json({{"b_x", 1}}));
    EXPECT_EQ(rig.events("permissions:on-own-changed").size(), 1u);
    const json own = rig.get("permissions:get-catalog");
    EXPECT_FALSE(own.contains("isForeign"));
    EXPECT_EQ(own["permissions"][2], json::parse(R"({"id": 3, "name": "b_z", "description": ""})"));
    // Without group_id_end the chapters are made from the prefixes of the names: b_ gives Boolean,
    // and custom gets a chapter of its own.
    EXPECT_EQ(own["groups"][0]["name"], "Boolean");
    EXPECT_EQ(own["groups"][1]["id"], "prefix-custom");
}

TEST_F(Permissions, ADatabaseIdIsThatOfThePersonWhoWasMeant)
{
    // Gives 0 when the request fails, so a refusal can be compared like a number.
    auto resolve = [&](const json& who) {
        const Reply reply = rig.call("permissions:resolve-client-database-id", who);
        return reply ? (*reply)["clientDatabaseId"].get<int>() : 0;
    };
    lines["clientinfo"] = {"notifyclientinfo clid=2 client_unique_identifier=kim+= client_database_id=22"};
    lines["clientgetdbidfromuid"] = {"notifyclientdbidfromuid cluid=lee= cldbid=33"};
    EXPECT_EQ(resolve({{"clientId", 2}}), 22);
    // Lee had id 2 when the menu was opened.
    EXPECT_EQ(resolve({{"clientId", 2}, {"uniqueId", "lee="}}), 33);
    EXPECT_EQ(resolve({{"uniqueId", "lee="}}), 33);
    // The 22 from the earlier answer isn't reused once clientinfo is refused. After the update
    // below, the client itself carries its database ID and the refusal no longer matters.
    outcomes = {{"clientinfo", denied}};
    EXPECT_EQ(resolve({{"clientId", 2}}), 0);
    say("notifyclientupdated clid=2 client_database_id=22");
    EXPECT_EQ(resolve({{"clientId", 2}}), 22);
}

} // namespace
} // namespace orvane_yorn::tests
