// What looking for games costs: the whole process table is read every ten seconds.
#include "base/system.hpp"
#include "features/activity/detect.hpp"
#include "support/median.hpp"

#include <algorithm>
#include <fmt/format.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace orvane_yorn;
using namespace features::activity;

// Fills the process table with forked children that only pause, then times running_game() round by
// round against a catalog of 10,000 made-up games. What counts is the thread's own processor time,
// so waiting on a busy machine adds nothing. The children are killed and reaped before the result
// is printed.
int main()
{
    constexpr int processes = 500, rounds = 21;
    std::vector<pid_t> idle;
    for (int number = 0; number < processes; ++number)
        if (const pid_t child = fork())
            idle.push_back(child);
        else
            pause();

    json games = json::array();
    for (int number = 0; number < 10'000; ++number)
        games.push_back({{"n", fmt::format("Game {}", number)}, {"x", {fmt::format("game{}.exe", number)}}});
    const Catalog catalog(games);
    std::vector<double> times;
    for (int round = 0; round < rounds; ++round) {
        const auto before = thread_time();
        running_game(catalog);
        times.push_back(std::chrono::duration<double, std::milli>(thread_time() - before).count());
    }
    for (pid_t child : idle) {
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
    }
    // One search every 10,000 ms: milliseconds divided by 100 are per cent of a core, so 5 ms make
    // 0.05 %.
    fmt::print("looking through {} processes: {:.1f} ms, every 10 s: {:.2f} % of one core (limit 0.5 %)\n", processes,
               median(times), median(times) / 100);
}
