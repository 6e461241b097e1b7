/*
 * Plays a server that sends nonsense, floods or far too much at once, and checks that the core
 * keeps its tree in order, its memory bounded and its answers prompt. Each test connects first and
 * then feeds the core either text through say() or ready-made rows through the listener's
 * on_rows(). The outcome is read from the tab, from the events sent to the page and from the
 * answers to its calls.
 */
#include "session/fixture.hpp"

#include <random>

namespace orvane_yorn::tests {
namespace {

struct HostileServer : Session {
    // An hour, so that a slow machine doesn't reach the time limit in tests about something else.
    // The test about that limit sets its own after connecting.
    HostileServer() { rig.app->directory.longest_line = 1h; }

    const std::string overrun = "The server sends more data than can be processed";
};

TEST_F(HostileServer, NonsenseNeverBreaksTheTree)
{
    TabRef tab = connect();
    // The last entry gives a line that starts with a property where the command name belongs.
    const Texts names = {"notifychannelcreated",
                         "notifychanneledited",
                         "notifychannelmoved",
                         "channellist",
                         "notifychanneldeleted",
                         "notifycliententerview",
                         "notifyclientmoved",
                         "notifyclientupdated",
                         "notifyservergrouplist",
                         "notifyservergroupclientadded",
                         "notifytextmessage",
                         "notifyclientpoke",
                         "notifyserveredited",
                         "notifychannelunsubscribed",
                         "error",
                         "cid=1"};
    const Texts properties = {"cid",
                              "pid",
                              "cpid",
                              "channel_order",
                              "order",
                              "clid",
                              "ctid",
                              "sgid",
                              "name",
                              "namemode",
                              "iconid",
                              "channel_name",
                              "client_nickname",
                              "client_servergroups",
                              "channel_flag_maxfamilyclients_inherited",
                              "virtualserver_uptime",
                              "virtualserver_clientsonline",
                              "bantime"};
    // The numbers 1 to 5 stand here twice, so 10 of 17 draws give one of them and lines often hit
    // channels and clients that exist. The rest are edge cases, such as both limits of a signed
    // 64-bit number, an empty value and a list with a gap.
    const Texts values = {"1",
                          "2",
                          "3",
                          "4",
                          "5",
                          "1",
                          "2",
                          "3",
                          "4",
                          "5",
                          "0",
                          "-1",
                          "",
                          "9223372036854775807",
                          "-9223372036854775808",
                          "[*spacer]\"\\\\\\n\x01\xff",
                          "1,2,,x"};
    // With a fixed seed a failure can be repeated. The plain remainder gives the same draws with
    // every standard library, which a distribution would not.
    std::mt19937 random(1);
    auto any = [&](const Texts& texts) { return texts[random() % texts.size()]; };
    for (int round = 0; round < 100; ++round) {
        for (int count = 0; count < 20; ++count) {
            std::string line = any(names);
            for (int property = 0; property < 16; ++property)
                line += " " + any(properties) + "=" + any(values);
            say(line);
        }
        pass(100ms);
        const std::string tree = to_text(rig.get("connection:get-tree"));
        // Each channel the tab holds must be in the tree exactly once, so the first and the last
        // find have to agree. Channels that are each other's parents could otherwise go missing.
        // The closing quote keeps "ch-1" from matching "ch-10".
        for (const Row& channel : tab->channels) {
            const std::string node = fmt::format(R"("id":"ch-{}")", arg(channel, "cid"));
            ASSERT_TRUE(tree.contains(node) && tree.find(node) == tree.rfind(node)) << node << " in " << tree;
        }
    }
    EXPECT_TRUE(tab->connected());
}

TEST_F(HostileServer, CannotFillTheMemory)
{
    // What features keep counts as well.
    for (const char* name : {"notifyclientupdated", "notifymusicplayerinfo"}) {
        SCOPED_TRACE(name);
        TabRef tab = connect();
        int megabytes = 0;
        // Each turn adds 256 values of 16 KiB, which is 4 MiB. The count is part of the property
        // names, so every turn brings new ones instead of replacing the old. 300 only ends the
        // loop if the core never hangs up.
        for (; tab->connected() && megabytes < 300; megabytes += 4) {
            Row row = {{"clid", "2"}, {"bot_id", "77"}};
            for (int part = 0; part < 256; ++part)
                row[fmt::format("junk{}-{}", megabytes, part)] = std::string(16 << 10, 'x');
            rig.server().listener->on_rows({{name, row}});
            rig.loop.settle();
        }
        EXPECT_LT(megabytes, 200);
        EXPECT_EQ(tab->error, overrun);
        EXPECT_TRUE(tab->clients.empty());
    }
}

TEST_F(HostileServer, SaysNothingWithoutEnd)
{
    connect();
    // 1 MiB in the name and again in the text, while each event made from it must stay below
    // 20,000 bytes.
    const std::string endless(1 << 20, 'x');
    say("notifyclientpoke invokerid=2 invokername=" + endless + " msg=" + endless);
    say("notifytextmessage targetmode=3 invokerid=2 invokername=" + endless + " msg=" + endless);
    for (const char* event : {"connection:on-event-log", "connection:on-poke", "chat:on-message"})
        EXPECT_LT(to_text(last(event)).size(), 20'000u) << event;
}

// For a page that is behind. It can fetch the rest.
TEST_F(HostileServer, MadeUpNamesDoNotWaitInMasses)
{
    connect();
    std::string line = "notifytextmessage";
    // One line with 2000 rows, each from a different writer: 100 with u0= up to 2099 with u1999=.
    // Only rows after the first need the separator.
    for (int writer = 0; writer < 2000; ++writer)
        line += fmt::format("{} targetmode=1 msg=hi target=1 invokerid={} invokername=B invokeruid=u{}=",
                            writer > 0 ? "|" : "", 100 + writer, writer);
    say(line);
    EXPECT_LE(rig.events("chat:on-message").size(), 200u);
    // What is held back must be older messages, since the newest has to reach the page.
    EXPECT_EQ(last("chat:on-message")["authorUid"], "u1999=");
    EXPECT_EQ(rig.get("chat:get-missed", {{"since", 0}})["messages"].size(), 2000u);
}

TEST_F(HostileServer, CannotFillTheMemoryWithPermissions)
{
    connect();
    // The first row carries a name of 4 MiB. The limit of 1 MiB on the answer below shows that it
    // isn't passed on.
    std::vector<codec::ParsedCommand> rows = {
        {"notifyclientneededpermissions", {{"permid", "1"}, {"permsid", std::string(4 << 20, 'x')}}}};
    for (int id = 1; id <= 30'000; ++id) {
        const std::string number = std::to_string(id);
        rows.push_back({"notifypermissionlist", {{"permid", number}, {"permname", "i_" + number}}});
        rows.push_back({"notifyclientneededpermissions", {{"permid", number}, {"permsid", "b_" + number}}});
    }
    rig.server().listener->on_rows(rows);
    pass(30s); // on a busy machine this line takes so long that the server isn't heard for a while
    const json own = rig.get("permissions:get-own");
    EXPECT_EQ(own["values"].size(), 20'000u); // by number and by name
    EXPECT_LT(to_text(own).size(), 1u << 20);
}

TEST_F(HostileServer, CannotKeepTheCoreBusyWithOneLine)
{
    TabRef tab = connect();
    // Set only now, so that connecting isn't measured against it.
    rig.app->directory.longest_line = 50ms;
    std::vector<codec::ParsedCommand> rows; // each one has all channels looked through
    for (int id = 10; id < 30'000; ++id)
        rows.push_back({"notifychannelcreated", {{"cid", std::to_string(id)}}});
    rig.server().listener->on_rows(rows);
    // Fewer channels than rows means that the work was broken off part way, not finished late.
    EXPECT_LT(tab->channels.size(), rows.size());
    rig.loop.settle();
    EXPECT_EQ(tab->error, overrun);
    // It is left alone for a while, and then gets another chance.
    const std::size_t connections = rig.connections.size();
    // No new connection after 20 seconds and exactly one more after 40.
    pass(20s);
    EXPECT_EQ(rig.connections.size(), connections);
    pass(20s);
    EXPECT_EQ(rig.connections.size(), connections + 1);
}

// The user and the other servers get their turn in between.
TEST_F(HostileServer, CannotHoldUpAnAnswer)
{
    TabRef tab = connect();
    const codec::ParsedCommand poke = {"notifyclientpoke", {{"invokerid", "2"}, {"msg", "Wake up"}}};
    // Handed over one by one, so no single delivery is long; it is their number that could keep
    // the loop busy.
    for (int count = 0; count < 5000; ++count)
        rig.server().listener->on_rows({poke});
    const int call = rig.begin("connection:get-tree");
    // The answer must come within 20 turns of the loop, while most of the pokes still wait.
    for (int turn = 0; turn < 20 && !rig.is_answered(call); ++turn)
        rig.loop.poll();
    EXPECT_TRUE(rig.is_answered(call));
    EXPECT_LT(rig.events("connection:on-poke").size(), 500u); // all of them would hold up the windows
    EXPECT_TRUE(tab->connected());
}

} // namespace
} // namespace orvane_yorn::tests
