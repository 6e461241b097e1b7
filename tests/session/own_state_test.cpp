/*
 * Checks what becomes of the user's own state, of questions and of channel subscriptions when the
 * server refuses commands for their pace or answers late. The fixture refuses each command while
 * is_flooded is set; a test begins a call, lets time pass, lifts the refusal and then looks at the
 * commands that have arrived. Refused commands are among them, so some tests clear the server's
 * lines first to see just what follows.
 */
#include "session/fixture.hpp"
#include "session/own_state.hpp"

namespace orvane_yorn::tests {
namespace {

// In the protocol \s is an escaped space. The raw string hands both characters on as they are.
constexpr const char* flooding = R"(id=524 msg=client\sis\sflooding extra_msg=please\swait\s1\sseconds)";

// A server that refuses commands for their pace as long as the test says.
struct OwnState : Session {
    void SetUp() override
    {
        Session::SetUp();
        connect();
        // This is set after connect(), so that the commands of connecting itself are not refused.
        rig.server().on_command = [this](const codec::ParsedCommand& command) {
            rig.server().answer(command, {}, is_flooded ? flooding : "id=0 msg=ok");
        };
    }

    Ctx ctx() { return {rig.app.get(), rig.app->directory.active_tab(), "main"}; }
    // The values of that property, as they were told.
    Texts told(const char* property)
    {
        Texts values;
        for (const codec::ParsedCommand& update : rig.server().asked("clientupdate"))
            if (update.row.contains(property))
                values.push_back(arg(update.row, property));
        return values;
    }

    bool is_flooded = true;
};

TEST_F(OwnState, WhatIsToldOfTheUserIsToldAgainUntilTheServerTakesItAndOnlyTheNewest)
{
    const int away = rig.begin("connection:set-away", {{"away", true}, {"message", "Tea"}});
    rig.loop.settle();
    EXPECT_FALSE(rig.is_answered(away));
    rig.get("voice:set-deafened", true);
    pass(2s);
    is_flooded = false;
    pass(3s);
    EXPECT_TRUE(rig.finish(away));
    EXPECT_EQ(told("client_away").back(), "1");
    EXPECT_EQ(told("client_output_muted").back(), "1");

    is_flooded = true;
    rig.server().lines.clear();
    for (const char* name : {"Jo", "Joe"})
        session::tell_server(*ctx().tab, {{"client_nickname", name}});
    is_flooded = false;
    pass(3s);
    // Each name arrives once and is refused. After the pause just the newer one is repeated, which
    // makes the second "Joe"; a late "Jo" would undo it.
    EXPECT_THAT(told("client_nickname"), ElementsAre("Jo", "Joe", "Joe"));
}

TEST_F(OwnState, AMuteStateIsToldHoweverLateTheServerTakesIt)
{
    rig.get("voice:set-deafened", true);
    const auto name = session::tell_server(*ctx().tab, {{"client_nickname", "Jo"}});
    // Two minutes are longer than a nickname is tried for, but a mute state is kept until it is
    // taken.
    pass(2min);
    is_flooded = false;
    rig.server().lines.clear();
    pass(45s);
    EXPECT_THAT(told("client_output_muted"), ElementsAre("1"));
    EXPECT_TRUE(told("client_nickname").empty()); // its refusal has been told long ago
}

TEST_F(OwnState, AQuestionEndsWithItsConnectionAndWithItsTime)
{
    const int call = rig.begin("connection:list-bans");
    pass(29s);
    EXPECT_FALSE(rig.is_answered(call));
    pass(2s);
    // After 31 seconds the question has been given up, and its error is the server's last refusal
    // rather than a general one.
    EXPECT_THAT(rig.finish(call).error().words, HasSubstr("please wait"));

    const int cut_off = rig.begin("connection:list-bans");
    rig.loop.settle();
    fall_silent();
    pass(2s);
    EXPECT_EQ(rig.finish(cut_off).error().words, "Connection closed");
}

TEST_F(OwnState, NewChannelsAreSubscribedToWhileAllAre)
{
    is_flooded = false;
    auto make = [&](int id) {
        say(fmt::format("notifychannelcreated cid={} cpid=0 channel_order=0 channel_name=New", id));
        return sent();
    };
    EXPECT_EQ(make(7), "channelsubscribe cid=7");
    rig.get("connection:subscribe-all-channels", {{"subscribe", false}});
    EXPECT_EQ(make(8), "channelunsubscribeall");
    rig.get("connection:subscribe-all-channels", {{"subscribe", true}});
    // From here on nothing is answered by itself. The subscription to 9 stays open while 10 and 11
    // appear, and once it is answered, 11 goes out in one command with what was waiting before it.
    // The call above had to come first, as it needs its answer.
    rig.server().on_command = nullptr;
    make(9);
    make(10);
    make(11);
    rig.server().answer(rig.server().asked("channelsubscribe").back());
    rig.loop.settle();
    EXPECT_THAT(rig.server().lines.back(), testing::EndsWith("|cid=11"));
}

} // namespace
} // namespace orvane_yorn::tests
