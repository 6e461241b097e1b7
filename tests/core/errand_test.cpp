/*
 * Checks how commands that belong to a form, called errands, are held when the server refuses them
 * for flooding, and how app:take-back withdraws them. The made-up server answers through
 * on_command, which tests replace to refuse for ever or to stay silent. Time moves only by pass(),
 * so held commands are sent again when a test advances the clock.
 */
#include "rig/rig.hpp"

namespace orvane_yorn::tests {
namespace {

using testing::ElementsAre;

constexpr const char* flooding = R"(id=524 msg=client\sis\sflooding extra_msg=please\swait\s6\sseconds)";

// A server that refuses the first kick for its pace.
struct Errands : testing::Test {
    Errands()
    {
        rig.loop->advance(0s);
        rig.server().on_command = [this](const codec::ParsedCommand& command) {
            // The exchange hands out the flooding refusal once and leaves "ok" for each later
            // kick. Other commands get no answer here.
            if (command.name == "clientkick")
                rig.server().answer(command, {}, std::exchange(outcome, "id=0 msg=ok"));
        };
    }

    int kick(const std::string& form)
    {
        return rig.begin("connection:kick-client", {{"clientId", 7}, {"reasonId", 5}, {"errand", form}});
    }
    std::vector<json> told()
    {
        std::vector<json> states;
        // Keeps only the flag of each event, in order: true when an errand went out, false when it
        // came back refused.
        for (const json& news : rig.events("app:on-errand-sent"))
            states.push_back(news["isSent"]);
        return states;
    }
    void pass(Loop::Time time)
    {
        // Settles before the clock moves, so that commands just begun are sent first, and again
        // after it for what the timers set off.
        rig.loop.settle();
        rig.loop->advance(time);
        rig.loop.settle();
    }

    Rig rig;
    TabRef tab = rig.add_tab();
    std::string outcome = flooding;
};

TEST_F(Errands, AreTakenBackWhileTheServerHasNoneOfThem)
{
    const int kicked = kick("dialog");
    pass(1s);
    EXPECT_THAT(told(), ElementsAre(true, false));
    EXPECT_FALSE(rig.is_answered(kicked));
    EXPECT_EQ(rig.get("app:take-back", "dialog"), true);
    EXPECT_EQ(rig.finish(kicked).error().words, "taken-back");
    // The form may have been about to ask for more.
    EXPECT_FALSE(rig.finish(kick("dialog")));
    // Well past the six seconds the server asked for, so a kick still waiting would show up as a
    // second one.
    pass(30s);
    EXPECT_EQ(rig.server().asked("clientkick").size(), 1u);
}

TEST_F(Errands, CannotBeTakenBackOnceTheServerHasThem)
{
    const int kicked = kick("dialog"), other = kick("another");
    pass(1s);
    EXPECT_EQ(rig.get("app:take-back", "another"), true);
    // From here the kick is sent again but stays unanswered, so it is with the server when the
    // form wants it back.
    rig.server().on_command = {};
    pass(10s);
    EXPECT_THAT(told(), testing::Contains(true));
    EXPECT_EQ(rig.get("app:take-back", "dialog"), false);
    rig.server().answer(rig.server().asked("clientkick").back());
    EXPECT_TRUE(rig.finish(kicked));
    EXPECT_FALSE(rig.finish(other));
}

TEST_F(Errands, HoldForTheNeededPowersOfAChannelToo)
{
    rig.server().on_command = [this](const codec::ParsedCommand& command) {
        rig.server().answer(command, {}, flooding);
    };
    const int edit =
        rig.begin("connection:edit-channel",
                  {{"channelId", "ch-1"}, {"neededPowers", {{"join", 5}, {"modify", 7}}}, {"errand", "window"}});
    pass(1s);
    EXPECT_EQ(rig.get("app:take-back", "window"), true);
    EXPECT_EQ(rig.finish(edit).error().words, "taken-back");
    // Forgets what was sent so far, so that the check below sees only commands sent after the
    // withdrawal.
    rig.server().lines.clear();
    pass(40s);
    EXPECT_TRUE(rig.server().asked("channeladdperm").empty());
}

TEST_F(Errands, BeginWithWhatChangesSomething)
{
    rig.server().on_command = {};
    rig.begin("connection:edit-ban", {{"banId", 7}, {"ip", "1.2.3.4"}, {"errand", "form"}});
    pass(1s);
    EXPECT_EQ(rig.server().asked("banlist").size(), 1u);
    // Asking for the ban list changes nothing on the server, so it is not reported as sent and the
    // errand can still be withdrawn.
    EXPECT_TRUE(told().empty());
    EXPECT_EQ(rig.get("app:take-back", "form"), true);
}

TEST_F(Errands, HoldForWhatIsSaidOfTheUserToo)
{
    rig.server().on_command = [this](const codec::ParsedCommand& command) {
        rig.server().answer(command, {}, flooding);
    };
    const int named = rig.begin("connection:set-own-nickname", {{"nickname", "Kim"}, {"errand", "prompt"}});
    pass(1s);
    EXPECT_EQ(rig.get("app:take-back", "prompt"), true);
    EXPECT_FALSE(rig.finish(named));
    rig.server().lines.clear();
    pass(40s);
    EXPECT_TRUE(rig.server().asked("clientupdate").empty());
}

} // namespace
} // namespace orvane_yorn::tests
