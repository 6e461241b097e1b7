#include "runtime/outbox.hpp"
#include "runtime/pool.hpp"
#include "support/loop.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using testing::ElementsAre;

struct Runtime : testing::Test {
    Runtime() { loop->advance(0ms); }

    void pass(Loop::Time time)
    {
        loop.settle();
        loop->advance(time);
        loop.settle();
    }

    Task<> visit(Gate* gate, std::string name)
    {
        Gate::Pass inside = co_await gate->enter();
        seen.push_back(name);
        co_await sleep(1s);
        seen.push_back(name + " left");
    }

    TestLoop loop;
    std::vector<std::string> seen;
};

TEST_F(Runtime, AGateLetsOneInAtATimeAlsoWhenTasksAreEnded)
{
    Gate gate;
    Tasks doomed, others;
    doomed.spawn(visit(&gate, "a"));
    others.spawn(visit(&gate, "b"));
    doomed.spawn(visit(&gate, "c"));
    others.spawn(visit(&gate, "d"));
    doomed.end();
    pass(1s);
    EXPECT_THAT(seen, ElementsAre("a", "b", "b left", "d"));
}

TEST_F(Runtime, WorkThatOutlastsItsLimitIsLeftBehind)
{
    Pool pool("test", 2);
    std::promise<void> go;
    std::optional<int> outcome = 0;
    Tasks tasks;
    tasks.spawn([](Task<int> work, std::optional<int>* outcome) -> Task<> {
        *outcome = co_await within(5s, std::move(work));
    }(on(pool, [signal = go.get_future()] { return signal.wait(), 1; }), &outcome));
    pass(4999ms);
    EXPECT_EQ(outcome, 0);
    pass(1ms);
    EXPECT_EQ(outcome, std::nullopt);
    EXPECT_EQ(loop.wait(on(pool, [] { return 2; })), 2);
    go.set_value();
}

TEST_F(Runtime, OnlyTheNewestTreeLeavesAndOnlyWhenThePageTookTheLast)
{
    std::vector<Later<bool>::Giver> takers;
    Outbox outbox([&](std::vector<PageMessage> messages) {
        for (const PageMessage& message : messages)
            seen.push_back(message.subject + message.text);
        Later<bool> taken;
        takers.push_back(taken.giver());
        return taken;
    });
    int written = 0;
    auto tree = [&](int number) {
        outbox.emit_latest("tab", "tree", [&, number] { return ++written, std::to_string(number); });
    };

    tree(1);
    outbox.emit("event", 1);
    tree(2);
    outbox.answer("main", "call", json(1));
    pass(0ms);
    EXPECT_THAT(std::exchange(seen, {}), ElementsAre("event[1]", "tree[2]", "call1"));

    tree(3);
    outbox.emit("event", 2);
    tree(4);
    pass(500ms);
    EXPECT_THAT(std::exchange(seen, {}), ElementsAre("event[2]"));
    takers[0](true);
    pass(0ms);
    EXPECT_THAT(std::exchange(seen, {}), ElementsAre("tree[4]"));

    // A page that hangs never takes it.
    tree(5);
    pass(100ms);
    pass(2s);
    EXPECT_THAT(seen, ElementsAre("tree[5]"));
    EXPECT_EQ(written, 3);

    // To find out that nothing has changed costs as much.
    pass(100ms);
    pass(2s);
    for (int number = 0; number < 5; ++number) {
        outbox.emit_latest("tab", "tree", [&] { return ++written, ""; });
        pass(10ms);
    }
    EXPECT_EQ(written, 4);
}

} // namespace
} // namespace orvane_yorn::tests
