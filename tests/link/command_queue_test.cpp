/*
 * Runs the command queue against a simulated server that counts commands per second, on a clock
 * the tests move by hand. The queue hands each line to take, which accepts or refuses it and sets
 * a timer for the answer; the answer goes back through queue.questions, matched by its return
 * code. From the refusals the queue has to find out how fast it may send. The tests look at order,
 * speed, the most commands seen within one second, priority, and what is told to those who wait.
 */
#include "link/command_queue.hpp"
#include "link/refusals.hpp"
#include "support/loop.hpp"

#include <gmock/gmock.h>
#include <numeric>

namespace orvane_yorn::link {
namespace {

using Names = std::vector<std::string>;

// A server that refuses more than `bears` commands within a second, and would ban above three times as many.
struct Queue : testing::Test {
    Queue() { loop->advance(0s); }

    void take(const std::string& line)
    {
        const codec::ParsedCommand command = codec::parse(line).at(0);
        const Loop::Time now = loop->now();
        // The second slides with each command: whatever is exactly one second old no longer
        // counts.
        std::erase_if(lately, [now](Loop::Time at) { return at <= now - 1s; });
        // Refused commands are counted as well, so sending on regardless keeps the server refusing
        // and drives most upwards.
        lately.push_back(now);
        most = std::max(most, lately.size());
        // A limit of 0 stands for a server that bears anything.
        const bool is_refused = bears > 0 && lately.size() > bears;
        (is_refused ? refused : done).push_back(command.name);
        const char* outcome =
            is_refused ? R"(id=524 msg=client\sis\sflooding extra_msg=please\swait\s1\sseconds)" : "id=0 msg=ok";
        // The timer is kept in answers, and the return code is copied now because the parsed
        // command is gone when it fires.
        answers.push_back(loop->after(delay, [this, outcome, code = arg(command.row, "return_code")] {
            queue.questions.take(codec::parse(fmt::format("error {} return_code={}", outcome, code)));
        }));
    }

    // Moves the clock in steps of 10 ms and lets the tasks settle after each one. In a single
    // leap, whoever is woken by an answer could not send its next command at the right moment.
    void pass(Loop::Time time)
    {
        loop.settle();
        for (; time > 0ms; time -= 10ms) {
            loop->advance(10ms);
            loop.settle();
        }
    }

    void ask(Command command) { asked.push_back(queue.ask(std::move(command), usual_patience)); }
    void ask_in_turn(int count)
    {
        // The test and the count are passed as arguments instead of being captured: the lambda
        // object is gone after this statement, but the coroutine goes on and would read its
        // captures from it.
        tasks.spawn([](Queue* test, int count) -> Task<> {
            for (int number = 0; number < count; ++number)
                test->failures += !co_await test->queue.ask({"one"}, usual_patience);
        }(this, count));
    }

    tests::TestLoop loop;
    std::size_t bears = 0, most = 0;
    Loop::Time delay = 30ms;
    Names done, refused;
    int failures = 0;
    std::vector<Later<Result<Rows>>> asked;
    std::deque<Loop::Time> lately;
    std::vector<Loop::Timer> answers;
    CommandQueue queue{[this](const std::string& line) { take(line); }, [](const Person& who) { return who.client_id; },
                       [] { return Loop::Time::max(); }, 10};
    // Declared behind the queue so that the tasks, which may be waiting on it, are destroyed
    // first.
    Tasks tasks;
};

TEST_F(Queue, WhateverAServerBearsAllArriveInTheirOrderAndNobodyIsBanned)
{
    for (const std::size_t server : {2, 3, 5, 10, 25, 0}) {
        // Ends what the previous round left, so that each kind of server starts with a new
        // connection.
        queue.end({"error.connectionClosed"});
        bears = server;
        most = 0;
        done.clear();
        Names expected;
        for (int number = 0; number < 20; ++number)
            ask({expected.emplace_back(fmt::format("n{}", number))});
        pass(20s);
        // Refused commands have to be sent again in their old place: n3 may not overtake n2
        // because n2 was turned down first.
        EXPECT_EQ(done, expected) << server;
        ask_in_turn(60);
        // At two commands a second, 60 need at least 30 seconds, so the strictest server gets more
        // time.
        pass(server > 2 ? 30s : 70s);
        // The 20 named commands and the 60 asked in turn, each done once. A command sent again
        // after it was accepted would make more than 80.
        EXPECT_EQ(done.size(), 80u) << server;
        EXPECT_TRUE(server == 0 || most <= 3 * server) << server << " " << most;
    }
    EXPECT_EQ(failures, 0);
}

TEST_F(Queue, ALastingLimitIsFoundAgainAndAgainAndAMomentOfStrictnessIsSoonOver)
{
    // What the server does in each second for somebody who always wants more.
    auto curve = [this](int seconds) {
        std::vector<std::size_t> done_in;
        for (int second = 0; second < seconds; ++second) {
            done.clear();
            pass(1s);
            done_in.push_back(done.size());
            // As many commands are added as were just done, which keeps the amount of waiting work
            // level for the whole curve.
            ask_in_turn(int(done.size()));
        }
        return done_in;
    };
    auto sum = [](const std::vector<std::size_t>& curve) { return std::accumulate(curve.begin(), curve.end(), 0u); };

    for (int number = 0; number < 50; ++number)
        ask_in_turn(1);
    for (const std::size_t lasting : {3, 8, 15}) {
        bears = lasting;
        // Ten seconds to get used to the new limit are not judged; most is reset behind them for
        // the same reason.
        curve(10);
        most = 0;
        const auto found = curve(60);
        // At least 70 percent of what the server would bear has to be used: for a limit of 3 that
        // is 126 of 180 commands in a minute.
        EXPECT_GE(sum(found), 60 * lasting * 7 / 10) << lasting << ": " << testing::PrintToString(found);
        // Trying for more is allowed, but by no more than one command above the limit within a
        // second.
        EXPECT_LE(most, lasting + 1);
    }
    bears = 1;
    const auto strict = curve(30);
    EXPECT_GE(sum(strict), 20u) << testing::PrintToString(strict);
    // The limit is gone. Within 12 seconds the queue has to notice and be back at ten or more a
    // second, after half a minute of strictness.
    bears = 0;
    const auto lenient = curve(12);
    EXPECT_GE(lenient.back(), 10u) << testing::PrintToString(lenient);
    EXPECT_EQ(failures, 0);
}

TEST_F(Queue, TheUsersCommandsPassThoseOfTheProgram)
{
    bears = 10;
    // 330 commands of the program are waiting before the user asks for anything, most of them
    // marked as able to wait.
    for (int number = 0; number < 300; ++number)
        ask({.name = "curious", .is_by_itself = true, .can_wait = true});
    for (int number = 0; number < 30; ++number)
        ask({.name = "shown", .is_by_itself = true});
    pass(1500ms);
    done.clear();
    for (const char* name : {"ban", "kick"}) {
        ask({name});
        pass(100ms);
        // Done within 100 ms in spite of the long queue, so a command of the user does not line up
        // behind the others.
        EXPECT_EQ(done.back(), name);
    }
    pass(10s);
    done.clear();
    pass(10s);
    // What can wait trickles at one to two a second, far below the ten the server bears, which
    // leaves room for the user.
    EXPECT_THAT(done.size(), testing::AllOf(testing::Ge(10u), testing::Le(20u)));
    EXPECT_TRUE(refused.empty());
}

TEST_F(Queue, WhatIsRefusedForHalfAMinuteAndWhatIsNotWantedAnyMoreIsNotSentAgain)
{
    bears = 1;
    bool is_wanted = true;
    ask({"first"});
    ask({.name = "old", .is_wanted = [&] { return is_wanted; }});
    pass(100ms);
    // The second command within the second is refused and would normally be sent again. Its
    // is_wanted turns false before that, so it is dropped, and its asker is answered all the same.
    EXPECT_EQ(refused, Names{"old"});
    is_wanted = false;
    pass(2s);
    EXPECT_EQ(done, Names{"first"});
    EXPECT_TRUE(asked.back().await_ready());

    delay = 0ms;
    ask({"deed"});
    // Entries dated an hour ahead do not leave the window during the test, so each further command
    // is refused.
    lately.assign(100, loop->now() + 1h); // it bears nothing any more
    ask({"late"});
    pass(29s);
    // At 29 seconds the queue is still trying; by 32 it has given up and passes on the server's
    // refusal as the error.
    EXPECT_FALSE(asked.back().await_ready());
    pass(3s);
    EXPECT_TRUE(is_flooding(loop.wait(std::move(asked.back())).error()));
}

TEST_F(Queue, TheEndOfTheConnectionIsToldToAllWhoWait)
{
    // With an hour's delay no answer arrives, so all twelve are open when the connection ends,
    // whether they were sent or still queued.
    delay = 1h;
    for (int number = 0; number < 12; ++number)
        ask({"lost"});
    queue.end({"error.connectionClosed"});
    for (Later<Result<Rows>>& answer : asked)
        EXPECT_FALSE(loop.wait(std::move(answer)));
    done.clear();
    pass(5s);
    // Commands that were still queued must not go out after the end.
    EXPECT_TRUE(done.empty());
}

} // namespace
} // namespace orvane_yorn::link
