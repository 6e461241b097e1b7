/*
 * Checks that a whisper reaches the people it was meant for and not whoever has their numbers now.
 * The fixture plays the server: room says who has which number, enter and leave tell the session,
 * and heard turns the numbers in a voice packet back into names. One long test takes random steps
 * and compares the session with a simple model of its own after each; the others pin down single
 * cases.
 */
#include "session/audio.hpp"
#include "session/fixture.hpp"
#include "session/server.hpp"

#include <random>

namespace orvane_yorn::tests {
namespace {

using People = std::set<std::string>;

// The test is the server: it gives every number that is free to the next who comes, and reads from each voice packet
// who hears it.
struct Whispers : Session {
    void SetUp() override
    {
        Session::SetUp();
        tab = connect();
        // Frees 2 and 3, which room knows nothing of, so that ann gets 2, bob 3 and cid 4.
        for (const char* name : {"kim", "lee"})
            rig.server().say(fmt::format("notifyclientleftview clid={}", name == std::string("kim") ? 2 : 3));
        for (const char* name : {"ann", "bob", "cid"})
            enter(name);
        configure();
    }

    void configure()
    {
        // The lists name people by unique id, not by number, so they may contain somebody like
        // dan, who isn't there yet.
        auto hold = [](const char* id, const std::vector<std::string>& people) {
            return json{{"id", id}, {"binding", "f8"}, {"label", id}, {"serverKey", "uid:S"}, {"targetUids", people}};
        };
        const json holds = {hold("team", {"ann=", "bob="}), hold("dan", {"dan="})};
        rig.get("voice:configure-whisper-holds", {{"holds", holds}});
    }

    void enter(const std::string& name)
    {
        // The user has 1. If bob leaves 3, the next who comes gets 3. Somebody who is there
        // already gets a second number.
        int number = 2;
        while (room.contains(number))
            ++number;
        room[number] = name;
        rig.server().say(fmt::format(
            "notifycliententerview reasonid=0 cfid=0 ctid=1 clid={0} client_unique_identifier={1}= client_nickname={1}",
            number, name));
        rig.loop.settle();
    }

    // Gives 0 for somebody who isn't there, and the lowest number for somebody who is there twice.
    int number_of(const std::string& name) const
    {
        auto found = std::ranges::find(room, name, [](const auto& seat) { return seat.second; });
        return found == room.end() ? 0 : found->first;
    }

    void leave(const std::string& name)
    {
        const int number = number_of(name);
        room.erase(number);
        rig.server().say(fmt::format("notifyclientleftview reasonid=8 cfid=1 ctid=0 clid={}", number));
        rig.loop.settle();
    }

    // Everybody has somebody else's number afterwards.
    void reconnect()
    {
        // The loss is played on the tab itself, without a new connection, so audio_changed has to
        // be called after each change of state.
        session::Directory& directory = rig.app->directory;
        tab->state = session::State::Reconnecting;
        session::clear_remote(*tab);
        session::audio_changed(directory);
        EXPECT_EQ(heard(), std::nullopt);
        std::vector<std::string> people;
        for (const auto& [number, name] : std::exchange(room, {}))
            people.push_back(name);
        tab->own_client_id = 1;
        tab->state = session::State::Connected;
        session::audio_changed(directory);
        // The list is in order of the old numbers, so going backwards hands them out anew: ann 2,
        // bob 3, cid 4 become cid 2, bob 3, ann 4.
        for (const std::string& name : people | std::views::reverse)
            enter(name);
    }

    // Who hears what the user says now; nothing when it isn't sent at all.
    std::optional<People> heard()
    {
        // Emptied first, so that only what is said now counts. Nothing sent and sent to an empty
        // room are different answers: no value, and an empty set.
        std::vector<protocol::Uplink>& frames = rig.server().frames;
        frames.clear();
        if (const auto& audience = rig.voice->view.audience)
            rig.voice->speak(audience->connection_id, {{1}, audience->whisper});
        if (frames.empty())
            return {};
        People people;
        // A frame without a whisper is heard by all in the room, one with a whisper only by the
        // numbers it lists.
        for (const auto& [number, name] : room)
            if (const auto& whisper = frames.back().whisper; !whisper || std::ranges::count(whisper->clients, number))
                people.insert(name);
        return people;
    }

    void whisper_to(const std::string& name)
    {
        const json person = {{"clientId", number_of(name)}, {"clientUniqueId", name + "="}};
        rig.get("voice:start-whisper", {{"people", json::array({person})}, {"nickname", name}});
        rig.get("voice:set-whisper-held", true);
    }

    void key(const std::string& list, bool down)
    {
        rig.get("voice:set-whisper-key", {{"listId", list}, {"down", down}});
    }

    TabRef tab;
    std::map<int, std::string> room; // by number
};

TEST_F(Whispers, ReachNobodyButThoseWhoAreMeantWhateverHappens)
{
    struct Meant {
        std::string asker;
        People people; // who has always been there since
        bool is_lost = false;
    };
    // In the order in which they were begun. The last one decides who hears the user, and the
    // others wait behind it.
    std::vector<Meant> meant; // as the user sees it
    auto end = [&](const std::string& asker) {
        std::erase_if(meant, [&](const Meant& it) { return it.asker == asker; });
    };
    // Whoever isn't there now is left out and doesn't join by coming later. Ending the asker's
    // earlier whisper first moves the new one to the back.
    auto mean = [&](const std::string& asker, People people) {
        std::erase_if(people, [&](const std::string& name) { return number_of(name) == 0; });
        end(asker);
        meant.push_back({asker, std::move(people)});
    };

    const std::vector<std::string> names = {"ann", "bob", "cid", "dan", "eve"};
    const std::map<std::string, People> lists = {{"team", {"ann", "bob"}}, {"dan", {"dan"}}};
    // The fixed seed gives the same steps in each run, so a failure at some step can be repeated.
    std::mt19937 random(7);
    auto any = [&](const auto& of) { return *std::next(of.begin(), std::ptrdiff_t(random() % of.size())); };

    std::string story;
    for (int step = 0; step < 3000; ++step) {
        const std::string name = any(names);
        const auto [list, on_list] = any(lists);
        const bool is_here = number_of(name) > 0;
        switch (random() % 8) {
        case 0:
        case 1:
            story = name + (is_here ? " leaves" : " comes");
            is_here ? leave(name) : enter(name);
            // Somebody who leaves is out of every whisper for good. For somebody who comes this
            // changes nothing, as no whisper has them.
            for (Meant& it : meant)
                it.people.erase(name);
            break;
        case 2: // also "Whisper back", however often
            if (!is_here)
                continue;
            story = "whisper to " + name;
            whisper_to(name);
            mean("menu", {name});
            break;
        case 3: {
            story = "end the whisper that is shown";
            rig.get("voice:stop-whisper");
            // Looks from the newest back for a whisper that no key holds: one from the menu, or
            // one whose key was lost. A key that is still down keeps its own.
            auto keyless = std::ranges::find_if(meant.rbegin(), meant.rend(), [](const Meant& it) {
                return it.is_lost || !it.asker.starts_with("key");
            });
            // The name is copied, because end erases the very entry it would otherwise refer to.
            if (keyless != meant.rend())
                end(std::string(keyless->asker));
            break;
        }
        case 4:
            story = "press the key of " + list;
            key(list, true);
            mean("key " + list, on_list);
            break;
        case 5:
            story = "let go of the key of " + list;
            key(list, false);
            end("key " + list);
            break;
        case 6:
            story = "the window loses the keyboard";
            rig.get("voice:lose-whisper-key");
            // The whisper stays, with nobody in it: the user may still believe the key is down, so
            // the rest mustn't be said to all.
            for (Meant& it : meant)
                if (it.asker.starts_with("key"))
                    it = {it.asker, {}, true};
            break;
        case 7:
            // One in five of one in eight is about 75 times in 3000 steps, which leaves whispers
            // time to grow between losses.
            if (random() % 5 > 0)
                continue;
            story = "the connection is lost and comes back";
            reconnect();
            // The old numbers mean nothing now, yet the whispers go on in silence.
            for (Meant& it : meant)
                it.people.clear();
            break;
        }
        People expected;
        for (const auto& [number, who] : room)
            if (meant.empty() || meant.back().people.contains(who))
                expected.insert(who);
        // With no whisper an empty room still gets the voice, so only a whisper without listeners
        // is silence.
        const bool is_silent = !meant.empty() && expected.empty();
        ASSERT_EQ(heard(), is_silent ? std::nullopt : std::optional(expected)) << story << ", step " << step;
        ASSERT_EQ(rig.voice->view.whisper.is_held, !meant.empty()) << story;
    }
}

TEST_F(Whispers, OfSomebodyWhoLeavesInTheSameLineInWhichAnotherComesReachNobody)
{
    enter("dan");
    key("dan", true);
    EXPECT_EQ(heard(), People{"dan"});
    // Dan has 5, after ann, bob and cid. Eve gets it next, so a whisper that kept the number would
    // reach her.
    const int number = number_of("dan");
    leave("dan");
    enter("eve");
    EXPECT_EQ(number_of("eve"), number);
    EXPECT_EQ(heard(), std::nullopt);
    EXPECT_THAT(seen("voice:on-whisper-error", "code"), ElementsAre("nobody_left"));
}

TEST_F(Whispers, WhoseKeyWasLostEndWithTheNextMicrophoneThatIsSwitchedOn)
{
    const std::optional<People> all = heard();
    key("team", true);
    rig.get("voice:lose-whisper-key");
    rig.get("voice:set-muted", true);
    EXPECT_EQ(heard(), std::nullopt);
    // Switching on after a mute ends the whisper whose key was lost, and all hear the user again.
    rig.get("voice:set-muted", false);
    EXPECT_EQ(heard(), all);
    key("dan", true); // who isn't there
    // This key is still held, so switching on must not end its whisper, though nobody is in it.
    rig.get("voice:set-muted", false);
    EXPECT_EQ(heard(), std::nullopt);
}

TEST_F(Whispers, ReachWhoeverIsBackBeforeTheServerHasMissedThem)
{
    whisper_to("ann");
    // Ann has 2 and comes again as 5 while 2 still counts as there. Both are the same person, so
    // the whisper takes in the new number as well.
    const std::vector<std::uint16_t> both = {std::uint16_t(number_of("ann")), 5};
    enter("ann");
    EXPECT_EQ(rig.voice->view.audience->whisper->clients, both);
}

TEST_F(Whispers, OnAnotherServerLeaveThePlaceAlone)
{
    session::Directory& directory = rig.app->directory;
    // Taken before the second connection is made, which would then be the last in the list.
    const std::shared_ptr<MadeUpConnection> first = rig.connections.back();
    const TabRef two = connect({{"address", "two.example"}, {"newTab", true}});
    auto listener = [&] { return rig.voice->view.audience ? rig.voice->view.audience->connection_id : ""; };
    // Looking elsewhere doesn't move the microphone, so two stays the place to which it returns
    // after each key.
    directory.set_active(tab->id);
    key("team", true);
    EXPECT_EQ(listener(), tab->id);
    key("team", false);
    EXPECT_EQ(listener(), two->id);
    key("dan", true); // who isn't there
    EXPECT_EQ(listener(), "");
    key("dan", false);
    EXPECT_EQ(listener(), two->id);

    // One from a menu ends with its server, and nobody hears the rest.
    rig.get("voice:start-whisper", {{"clientIds", {number_of("ann")}}, {"nickname", "Ann"}});
    rig.get("voice:set-whisper-held", true);
    EXPECT_EQ(listener(), tab->id);
    // The user is thrown out of the first server. The words were meant for Ann, so they must not
    // go on to two, until the new connection below ends the silence.
    first->say("notifyclientleftview clid=1 reasonid=5");
    rig.loop.settle();
    EXPECT_EQ(listener(), "");
    connect();
    EXPECT_EQ(listener(), directory.active);
}

} // namespace
} // namespace orvane_yorn::tests
