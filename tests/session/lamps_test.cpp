/*
 * Checks the lamps that show who is talking: small events switch them between trees, and a tree
 * carries their state as well. Lamps changes the state of the voice part and reports the change,
 * as two separate steps, so a test can leave out the report. Page rebuilds what a page would show
 * from the recorded lines, to be compared with a tree built straight from the tab.
 */
#include "session/audio.hpp"
#include "session/fixture.hpp"
#include "session/snapshot.hpp"

#include <random>

namespace orvane_yorn::tests {
namespace {

struct Lamps : Session {
    void talk(const TabRef& tab, std::uint16_t client, bool talking, bool whispering = false)
    {
        if (talking)
            rig.voice->talkers.insert(client);
        else
            rig.voice->talkers.erase(client);
        rig.voice->tell_talk({false, tab->id, client, talking, whispering});
    }

    void speak(bool talking)
    {
        rig.voice->talk = {.own = true, .talking = talking};
        rig.voice->tell_talk(rig.voice->talk);
    }

    // "2 talking", "3 whispering", "2": the lamp events so far.
    Texts lamps()
    {
        // Someone who whispers is told with "talking" false, which is why client 3 reads "3
        // whispering" and not "3 talking whispering".
        Texts told;
        for (const json& event : rig.events("connection:on-talking-changed"))
            told.push_back(to_text(event["clientId"]) + (event["talking"] ? " talking" : "")
                           + (event["whispering"] ? " whispering" : ""));
        return told;
    }
};

// The second report for client 2 changes nothing and sends nothing. The new description isn't part
// of the tree, so it must not cause one either.
TEST_F(Lamps, TalkingCostsOneSmallEventAndNoTree)
{
    TabRef tab = connect();
    talk(tab, 2, true);
    talk(tab, 2, true);
    talk(tab, 3, true, true);
    speak(true);
    say("notifyclientupdated clid=2 client_description=unseen");
    EXPECT_THAT(lamps(), ElementsAre("2 talking", "3 whispering", "1 talking"));

    // Two stop events get lost.
    rig.voice->talkers.erase(2);
    rig.voice->talk = {};
    // Only the state was changed above, without a report. Within this second the core has to
    // notice by itself and put out both lamps.
    pass(1s);
    EXPECT_THAT(lamps(), ElementsAre("2 talking", "3 whispering", "1 talking", "1", "2"));
    EXPECT_THAT(rig.events("connection:on-tree-changed"), IsEmpty());

    session::set_deafened(rig.app->directory, true);
    talk(tab, 2, true);
    // Still the "2" that put the lamp out: once deafened, nobody is shown as talking.
    EXPECT_EQ(lamps().back(), "2");
}

TEST_F(Lamps, WhoeverSpeaksWhileAnotherServerIsClosedIsShownSpeaking)
{
    // dial() fills in an address only where none is given, so the second connection keeps its own.
    const TabRef tab = connect(), closed = connect({{"address", "two.example"}, {"newTab", true}});
    speak(true);
    EXPECT_THAT(tab->talkers, IsEmpty());
    rig.get("connection:disconnect", {{"connectionId", closed->id}});
    // The user's voice passes to the remaining server without a new report.
    EXPECT_THAT(tab->talkers, ElementsAre(1));
}

// What a page keeps of a tree: its nodes by id, with the lamps as they were last told.
struct Page {
    void take_tree(const json& tree)
    {
        // Flattens the tree. Children shrink to their outline, so a node still shows who is in it
        // and in what order, but not their lamps. Lamp flags are taken out, as events update only
        // "meta" and a flag left here would go stale.
        for (json node : tree) {
            const json children = member(node, "children");
            node["children"] = outline(children);
            auto& flags = (node["flags"] = node.value("flags", json::array())).get_ref<json::array_t&>();
            std::erase(flags, "talking");
            node["meta"]["whispering"] = std::erase(flags, "whispering") > 0;
            nodes[text(node, "id")] = node;
            take_tree(children);
        }
    }

    void take(const json& line)
    {
        const json& event = line.contains("args") ? line["args"][0] : line;
        if (const json& tree = member(event, line.contains("answer") ? "answer" : "tree"); tree.is_array()) {
            // A tree replaces everything, so whoever left is gone and earlier lamp events no
            // longer count.
            nodes.clear();
            take_tree(tree);
        } else if (text(line, "event") == "connection:on-talking-changed") {
            // A lamp for a client the page doesn't know yet is dropped; the tree that brings the
            // client must bring the lamp.
            if (auto node = nodes.find("u-" + to_text(event["clientId"])); node != nodes.end())
                node->second["meta"].update({{"talking", event["talking"]}, {"whispering", event["whispering"]}});
        }
    }

    std::map<std::string, json> nodes;
};

TEST_F(Lamps, WhateverTheOrderThePageEndsUpWithTheTruth)
{
    TabRef tab = connect();
    std::mt19937 random(7);
    // Both ends are included: pick(0, 3) gives 0 to 3. The pick(0, 5) below has to match the
    // number of changes.
    auto pick = [&](int least, int most) { return least + int(random() % (most - least + 1)); };
    const std::function<void()> changes[] = {
        [&] { talk(tab, 2, pick(0, 1), pick(0, 3) == 0); },
        [&] { say(fmt::format("notifyclientmoved clid={} ctid={}", pick(1, 2), pick(1, 2))); },
        [&] {
            say("notifyclientleftview clid=2 reasonid=8");
            say("notifycliententerview clid=2 ctid=1 client_nickname=Kim");
        },
        [&] { say(fmt::format("notifyclientupdated clid=2 client_output_muted={}", pick(0, 1))); },
        [&] { rig.get("connection:get-tree"); },
        [&] { rig.loop->advance(50ms); },
    };
    Page page;
    // connect() cleared the recorded lines, so the page needs a first tree to start from.
    rig.get("connection:get-tree");
    for (int round = 0; round < 150; ++round) {
        for (int step = 0; step < 8; ++step)
            changes[pick(0, 5)]();
        pass(200ms);
        // Taken in the order sent, and only once. The page lives through all rounds, so a missed
        // change stays visible.
        for (const json& line : std::exchange(rig.lines, {}))
            page.take(line);
        Page truth;
        truth.take_tree(json::parse(tree::build(session::tree_input(*tab)).text));
        ASSERT_EQ(json(page.nodes), json(truth.nodes)) << "in round " << round;
    }
}

} // namespace
} // namespace orvane_yorn::tests
