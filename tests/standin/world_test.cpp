/*
 * Plays clients against a World by plain function calls. A Visitor brings two callbacks to
 * arrive(), which collect command lines and the senders of voice frames, and then logs in through
 * take(). The tests send further commands through take() or change the World directly, for
 * instance with add_person(). What a Visitor was told is read with news(), which empties the list,
 * so an expectation covers just what came since the previous call.
 */
#include "codec/codec.hpp"
#include "standin/world.hpp"
#include "support/loop.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::standin {
namespace {

using testing::ElementsAre;

// A real client, as far as the world can tell.
struct Visitor {
    // The callbacks hold `this`, so a Visitor must stay where it was made while the World may
    // still call it. The same hello goes to arrive() and, as arguments, to clientinit.
    Visitor(World& world, const std::string& hello)
        : world(world)
        , id(world.arrive({hello, [this](std::string line) { lines.push_back(std::move(line)); },
                           [this](const protocol::VoiceFrame& frame) { heard.push_back(frame.client_id); }}))
    {
        world.take(id, "clientinit " + hello);
    }

    // The names of the lines since the last call; an "error" line with its id.
    std::vector<std::string> news()
    {
        std::vector<std::string> names;
        for (const std::string& line : std::exchange(lines, {})) {
            // Just the first row of a line is looked at: a notification with several rows still
            // counts as one name.
            const auto [name, row] = codec::parse(line).at(0);
            names.push_back(name == "error" ? "error " + arg(row, "id") : name);
        }
        return names;
    }

    World& world;
    // These two stand before `id`, since members are made in this order and arrive() may call back
    // while `id` is still being set.
    std::vector<std::string> lines;
    std::vector<int> heard;
    const int id;
};

TEST(World, AClientIsToldOnlyOfWhatItSees)
{
    World world;
    const int side = world.add_channel("Side"), far = world.add_channel("Far");
    const int ann = world.add_person("Ann");
    Visitor visitor(world, "client_nickname=Bob");
    visitor.news();
    // Bob sees Ann leave his own channel. Her second step, from Side to Far, lies wholly out of
    // his sight and adds no line.
    world.move(ann, side);
    world.move(ann, far);
    EXPECT_THAT(visitor.news(), ElementsAre("notifyclientleftview"));
    world.take(visitor.id, "channelsubscribeall");
    // Subscribing has shown him Ann in Far, so this step is a move between two seen channels and
    // not an entry.
    world.move(ann, side);
    EXPECT_THAT(visitor.news(),
                ElementsAre("notifychannelsubscribed", "notifycliententerview", "error 0", "notifyclientmoved"));
}

TEST(World, VoiceStaysInItsChannelAndAWhisperGoesToItsTargets)
{
    World world;
    const int side = world.add_channel("Side");
    Visitor speaker(world, "client_nickname=Ann"), near(world, "client_nickname=Bob");
    Visitor far(world, "client_nickname=Cid client_default_channel=Side");
    world.take_voice(speaker.id, {});
    // The whisper reaches Cid in Side but not Ann, though she shares Bob's channel.
    world.take_voice(near.id, {.whisper = true}, {.channels = {std::uint64_t(side)}});
    EXPECT_THAT(speaker.heard, ElementsAre());
    EXPECT_THAT(near.heard, ElementsAre(speaker.id));
    EXPECT_THAT(far.heard, ElementsAre(near.id));
}

TEST(World, WhatAGroupMayDoHoldsForItsMembersAtOnce)
{
    World world;
    const int ann = world.add_person("Ann", 1, {{"client_servergroups", "6"}});
    world.server["virtualserver_default_server_group"] = std::to_string(guest_group);
    Visitor bob(world, "client_nickname=Bob");
    // The copy of group 8 made below gets the number 9, and the later commands count on it.
    const std::string who = fmt::format("sgid=9 cldbid={}", arg(world.clients.at(bob.id).row, "client_database_id"));
    world.take(ann, "servergroupcopy ssgid=8 tsgid=0 name=Crew type=1");
    world.take(ann, "servergroupaddclient " + who);
    bob.news();
    world.take(bob.id, "channelcreate channel_name=Den");
    EXPECT_THAT(bob.news(), ElementsAre("error 2568"));
    // There is no news() between the grant and the second try, so the list below holds the lines
    // of both.
    world.take(ann, "servergroupaddperm sgid=9 permsid=b_channel_create_permanent permvalue=1");
    world.take(bob.id, "channelcreate channel_name=Den");
    EXPECT_THAT(bob.news(), ElementsAre("notifyclientneededpermissions", "notifychannelcreated", "error 0"));
    world.take(ann, "servergroupdel sgid=9 force=1");
    bob.news();
    // Den exists by now. A new name leaves the missing permission as the reason for the refusal.
    world.take(bob.id, "channelcreate channel_name=Hut");
    EXPECT_THAT(bob.news(), ElementsAre("error 2568"));
}

TEST(World, RefusesWhatAServerRefuses)
{
    World world;
    world.server["virtualserver_default_server_group"] = std::to_string(guest_group);
    world.add_channel("Locked", 0, {{"channel_password", "hash"}});
    Visitor guest(world, "client_nickname=Ann");
    guest.news();
    // In turn: an unknown command, a channel that does not exist, a channel whose password was not
    // given, and a deed the guest has no permission for. The guest is client 1 and Locked is
    // channel 2.
    for (const char* line : {"dance", "clientmove clid=1 cid=9", "clientmove clid=1 cid=2", "channeldelete cid=2"})
        world.take(guest.id, line);
    EXPECT_THAT(guest.news(), ElementsAre("error 256", "error 768", "error 781", "error 2568"));
    // Set after the first guest came in, so that it meets Bob alone.
    world.password = "hash";
    EXPECT_THAT(Visitor(world, "client_nickname=Bob").news(), ElementsAre("error 1028"));
}

TEST(World, ANumberPassesToTheNextWhoComesAndIsNewAfterARestart)
{
    World world;
    const int ann = world.add_person("Ann"), bob = world.add_person("Bob");
    world.remove(ann, Reason::Left);
    EXPECT_EQ(world.add_person("Cid"), ann);
    // With two people, new numbers for both mean that they change places.
    world.shuffle_numbers();
    EXPECT_EQ(world.client_named("Cid"), bob);
    EXPECT_EQ(world.client_named("Bob"), ann);
    EXPECT_EQ(world.clients.at(ann).id, ann);
}

TEST(World, WhoSendsTooQuicklyIsRefusedAndThenBanned)
{
    tests::TestLoop loop;
    World world;
    Visitor bob(world, "client_nickname=Bob");
    bob.news();
    // Two commands pass, the 3rd and 4th are refused with 524, and the 5th brings the ban.
    world.pace = {.refused_above = 2, .banned_above = 4};
    auto ask = [&](int times) {
        for (; times > 0; --times)
            world.take(bob.id, "setconnectioninfo");
        return bob.news();
    };
    EXPECT_THAT(ask(3), ElementsAre("error 0", "error 0", "error 524"));
    // After a second the count begins anew, so the next five are judged from one again.
    loop->advance(1s);
    EXPECT_THAT(ask(5), ElementsAre("error 0", "error 0", "error 524", "error 524", "notifyclientleftview"));
    EXPECT_THAT(Visitor(world, "client_nickname=Bob").news(), ElementsAre("error 3331"));
    loop->advance(10s);
    EXPECT_EQ(Visitor(world, "client_nickname=Bob").news().back(), "notifyclientneededpermissions");
}

} // namespace
} // namespace orvane_yorn::standin
