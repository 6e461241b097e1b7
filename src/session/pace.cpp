/*
 * Sends a tab's commands at once until its server refuses one for its pace, then makes them queue.
 * A refusal moves the quiet time that the tab's commands share; refused ones and newcomers pass
 * one gate, wait that time out and go singly. A command leaves the loop with another kind of
 * answer, a new connection, no more interest or its time used up.
 */
#include "session/pace.hpp"

#include "link/refusals.hpp"
#include "runtime/wait.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

constexpr Loop::Time longest_insistence = 30s;

// What a tab's server has refused for its pace goes to it one after another.
struct Pace {
    Gate gate;
    int waiting = 0;
    Loop::Time quiet_until = Loop::Time::min();

    bool is_held() const { return waiting > 0 || Loop::here().now() < quiet_until; }
};

struct Waiting {
    explicit Waiting(Pace& pace)
        : pace(pace)
    {
        ++pace.waiting;
    }
    Waiting(const Waiting&) = delete;
    ~Waiting() { --pace.waiting; }

    Pace& pace;
};

bool is_too_quick(const Result<Rows>& answer)
{
    return !answer && link::is_flooding(answer.error());
}

Task<Result<Rows>> insist(TabRef tab, link::Command command, Loop::Time patience, std::function<bool()> is_wanted,
                          std::optional<Later<Result<Rows>>> first)
{
    const std::shared_ptr<link::Connection> connection = tab->connection;
    const Loop::Time latest = Loop::here().now() + longest_insistence;
    Pace& pace = tab->part<Pace>();
    std::optional<Result<Rows>> answer;
    if (first)
        answer = co_await *first;
    // The time counts only after a refusal: a command held back from the start is still sent once,
    // however long it queued.
    while (!answer || (is_too_quick(*answer) && Loop::here().now() < latest)) {
        if (answer)
            pace.quiet_until = std::max(pace.quiet_until, Loop::here().now() + link::wanted_pause(answer->error()));
        // Counted until its answer is in, so newcomers queue instead of overtaking it.
        const Waiting waiting(pace);
        const Gate::Pass pass = co_await pace.gate.enter();
        // While this sleeps, another command's refusal may push the time further, so one sleep
        // isn't enough.
        while (Loop::here().now() < pace.quiet_until)
            co_await sleep(pace.quiet_until - Loop::here().now());
        if (tab->connection != connection)
            co_return fail("error.connectionClosed");
        if (is_wanted && !is_wanted())
            break;
        answer = co_await tab->ask(command, patience);
    }
    co_return answer ? std::move(*answer) : fail("error.connectionClosed");
}

} // namespace

Task<Result<Rows>> ask_patiently(Tab& tab, link::Command command, Loop::Time patience, std::function<bool()> is_wanted)
{
    std::optional<Later<Result<Rows>>> first;
    if (!tab.connection || !tab.part<Pace>().is_held())
        first.emplace(tab.ask(command, patience));
    return insist(tab.shared_from_this(), std::move(command), patience, std::move(is_wanted), std::move(first));
}

} // namespace orvane_yorn::session
