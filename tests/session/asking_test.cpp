/*
 * Plays a scripted server against the session layer and checks what a tab makes of its lines: the
 * mirrored channel tree, the hooks that features get, the rows an asked command returns, and rows
 * that arrive after a command was answered. The hooks of one feature write into a shared list,
 * which is emptied when a test's fixture is built. The loop has to be run, by waiting or settling,
 * before results are read.
 */
#include "link/refusals.hpp"
#include "session/fixture.hpp"
#include "session/watch.hpp"

namespace orvane_yorn::tests {
namespace {

Texts happened;

// Each hook notes its name and the tab's id, so a test can compare both the order of the calls and
// the tab they were for.
const Feature diary = {
    .name = "diary",
    .on_connected = [](App&, Tab& tab) { happened.push_back("connected " + tab.id); },
    .on_lost = [](App&, Tab& tab) { happened.push_back("lost " + tab.id); },
    .on_closed = [](App&, Tab& tab) { happened.push_back("closed " + tab.id); },
};

struct Asking : Session {
    Asking()
        : Session([](struct Setup& setup) { setup.features.push_back(&diary); })
    {
        // The list outlives a single test, so what an earlier one left behind has to go first.
        happened.clear();
    }

    Ctx ctx() { return {rig.app.get(), rig.app->directory.active_tab(), "main"}; }
};

TEST_F(Asking, TheMirrorFollowsTheServerAlsoWhenItsListComesInOneBurst)
{
    dial();
    say("initserver aclid=1");
    MadeUpConnection& server = rig.server();
    server.answer(server.asked("channellist").at(0), {"cid=1 channel_name=Lobby|cid=3 channel_name=Old"});
    // The channel list just answered still names channel 3. Old vanishes only if this line is
    // applied after the list, not before it or lost beside it.
    server.say("notifychanneldeleted cid=3");
    server.say("notifychannelcreated cid=4 cpid=0 channel_order=1 channel_name=New");
    server.answer(server.asked("clientlist").at(0), {"clid=1 cid=4 client_nickname=Me"});
    EXPECT_EQ(shown_tree(), "Lobby New(Me)");
}

TEST_F(Asking, FeaturesHearOfEachStayOnAServerOnce)
{
    const std::string id = connect()->id;
    fall_silent();
    pass(3s);
    // This ends the attempt to reconnect, not a stay on the server, so no second "lost" may follow
    // from it.
    fall_silent();
    pass(6s);
    accept();
    // Leaving on purpose reports the stay as lost first and the tab as closed after that.
    rig.get("connection:disconnect");
    EXPECT_THAT(happened,
                ElementsAre("connected " + id, "lost " + id, "connected " + id, "lost " + id, "closed " + id));
}

TEST_F(Asking, AListHasOneRowForEachThingAndGoesOnlyToAServerThatWasEntered)
{
    dial();
    say("initserver aclid=1");
    // What was sent while dialling is dropped, so the check below sees only what the ask itself
    // would send.
    rig.server().lines.clear();
    EXPECT_EQ(rig.loop.wait(ctx().ask({"banlist"})).error().key, "error.noServer");
    EXPECT_THAT(rig.server().lines, IsEmpty());

    connect();
    const std::vector<std::string> lines = {"notifybanlist banid=1 cid=5 n=a|banid=2 cid=5",
                                            "notifybanlist banid=1 n=b", "notifybanlist n=c|n=c"};
    rig.server().on_command = [&](const codec::ParsedCommand& command) { rig.server().answer(command, lines); };
    // Rows with a banid seen before are dropped and the first is kept: 1 (n=a) and 2 stay, the
    // later 1 (n=b) goes. The two rows without a banid can't be told apart by it and both stay,
    // which makes 4.
    const Rows by_ban = rig.loop.wait(ctx().ask({.name = "banlist", .identity = {"banid"}})).value();
    ASSERT_EQ(by_ban.size(), 4u);
    EXPECT_EQ(arg(by_ban[0], "n"), "a");
    // Without an identity nothing is merged, so all 2 + 1 + 2 rows come back.
    EXPECT_EQ(rig.loop.wait(ctx().ask({"banlist"})).value().size(), 5u);

    rig.server().on_command = [&](const codec::ParsedCommand& command) {
        rig.server().answer(command, {}, "id=1281 msg=database\\sempty\\sresult\\sset");
    };
    // An empty result is an error by default. The caller has to name it harmless to get an empty
    // list instead.
    EXPECT_EQ(rig.loop.wait(ctx().ask({"banlist"})).error().id, 1281);
    EXPECT_EQ(rig.loop.wait(ctx().ask({.name = "banlist", .is_harmless = link::is_empty_or_partial})), Rows());
}

TEST_F(Asking, RowsBehindTheErrorLineAreWaitedForUntilTheLastOne)
{
    TabRef tab = connect();
    rig.server().on_command = [&](const codec::ParsedCommand& command) { rig.server().answer(command); };
    auto named = [](const char* name) {
        return [name](const codec::ParsedCommand& item) { return item.name == name; };
    };
    // The watch begins before the command goes out, so no row can slip past between the two.
    auto files = session::watch(*tab, named("notifyfilelist"), named("notifyfilelistfinished"));
    ASSERT_TRUE(rig.loop.wait(tab->ask({"ftgetfilelist"})));
    rig.server().say("notifyfilelist name=a|name=b");
    rig.server().say("notifyfilelistfinished");
    // This row comes after the finishing one and must not be counted, so two rows remain.
    rig.server().say("notifyfilelist name=later");
    EXPECT_TRUE(rig.loop.wait(session::ended(files, 12s)));
    rig.loop.settle();
    EXPECT_EQ(files->rows.size(), 2u);

    auto cut_off = session::watch(*tab, named("notifyfilelist"), named("notifyfilelistfinished"));
    // The finishing row has not come when the connection goes, so the wait ends with false.
    fall_silent();
    EXPECT_FALSE(rig.loop.wait(session::ended(cut_off, 12s)));
}

} // namespace
} // namespace orvane_yorn::tests
