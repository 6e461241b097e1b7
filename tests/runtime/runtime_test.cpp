/*
 * Tests how tasks share a gate, how work on a pool is given up after a time limit, and how the
 * outbox paces what it sends to a page. The clock moves only when a test advances it, so limits
 * can be checked to the millisecond. Tasks and the made-up page write what happens into `seen`,
 * whose order is what most tests compare.
 */
#include "runtime/outbox.hpp"
#include "runtime/pool.hpp"
#include "support/loop.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct Runtime : testing::Test {
    Runtime() { loop->advance(0ms); }

    // The first settling lets tasks get as far as their timers, so that these are set before the
    // clock moves; the second runs what the timers have woken.
    void pass(Loop::Time time)
    {
        loop.settle();
        loop->advance(time);
        loop.settle();
    }

    Task<> visit(Gate* gate, std::string name)
    {
        // The pass is a local of the coroutine, so the gate opens both when the visit returns and
        // when the task is ended halfway.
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
    // Ends "a", which is inside, and "c", which still waits. "b" gets in at once, leaves after its
    // second, and "d" follows; "c" must neither enter nor block the queue.
    doomed.end();
    pass(1s);
    EXPECT_THAT(seen, ElementsAre("a", "b", "b left", "d"));
}

TEST_F(Runtime, WorkThatOutlastsItsLimitIsLeftBehind)
{
    Pool pool("test", 2);
    std::promise<void> go;
    // Starts at 0, to tell "still waiting" from the empty value that a passed limit gives.
    std::optional<int> outcome = 0;
    Tasks tasks;
    // The lambda captures nothing: captures would go with the temporary lambda, while parameters
    // live in the coroutine's frame.
    tasks.spawn([](Task<int> work, std::optional<int>* outcome) -> Task<> {
        *outcome = co_await within(5s, std::move(work));
    }(on(pool, [signal = go.get_future()] { return signal.wait(), 1; }), &outcome));
    pass(4999ms);
    EXPECT_EQ(outcome, 0);
    pass(1ms);
    EXPECT_EQ(outcome, std::nullopt);
    // One of the two threads is still blocked, yet the pool goes on working with the other.
    EXPECT_EQ(loop.wait(on(pool, [] { return 2; })), 2);
    go.set_value();
}

// What the page got, and a way for the test to take it.
struct Pages : Runtime {
    void take(bool last = true)
    {
        // `taken` is emptied before the call, because the answer may make the outbox send again
        // and store a new giver there.
        std::exchange(taken, {})(last);
        pass(0ms);
    }
    void tree(int number, std::string text = "")
    {
        outbox.emit_latest("tab", "tree", [this, number, text] { return ++written, text + std::to_string(number); });
    }

    Later<bool>::Giver taken;
    int written = 0;
    Outbox outbox{[this](std::vector<PageMessage> messages) {
        for (const PageMessage& message : messages)
            seen.push_back(message.subject + message.text);
        Later<bool> answer;
        taken = answer.giver();
        return answer;
    }};
};

// Of waiting states only the newest is written, at the place of its last call: tree 1 gives way to
// tree 2, which comes after the event. Of 500 log lines the last three stay. Tree 2 was taken
// after 5 s, so tree 4 waits another 5 s (4900 ms + 100 ms), while an answer goes out at once.
// `written` ends at 2, as trees 1 and 3 were never written out.
TEST_F(Pages, GetMoreWhenTheyHaveTakenTheLastAndThenWhatCountsNow)
{
    tree(1);
    outbox.emit("event", 1);
    tree(2);
    outbox.answer("main", "call", json(1));
    pass(0ms);
    EXPECT_THAT(std::exchange(seen, {}), ElementsAre("event[1]", "call1", "tree[2]"));

    tree(3);
    for (int line = 1; line <= 500; ++line)
        outbox.emit_recent("log", 3, "line", line);
    outbox.emit("event", 2);
    tree(4);
    pass(5s);
    EXPECT_THAT(seen, IsEmpty());
    take();
    EXPECT_THAT(std::exchange(seen, {}), ElementsAre("line[498]", "line[499]", "line[500]", "event[2]"));
    take();
    EXPECT_THAT(seen, IsEmpty()); // the page gets as long to itself as it took for the last tree
    outbox.answer("main", "call", json(2));
    pass(4900ms);
    EXPECT_THAT(std::exchange(seen, {}), ElementsAre("call2"));
    take();
    pass(100ms);
    EXPECT_THAT(std::exchange(seen, {}), ElementsAre("tree[4]"));
    EXPECT_EQ(written, 2);
}

TEST_F(Pages, AreAskedAboutAStateAtMostTenTimesASecond)
{
    for (int number = 0; number < 50; ++number) {
        outbox.emit_latest("tab", "tree", [&] { return ++written, ""; }); // to find out that nothing has changed
        pass(10ms);
    }
    // The 50 rounds of 10 ms cover 500 ms, so the state is asked for at 0, 100, 200, 300, 400 and
    // 500 ms.
    EXPECT_EQ(written, 6);
    outbox.withdraw("tab");
    pass(1s);
    EXPECT_EQ(written, 6);
}

} // namespace
} // namespace orvane_yorn::tests
