#pragma once
#include "runtime/wait.hpp"

namespace orvane_yorn::tests {

// Makes the test's thread the core. Time is real until the first `loop->advance(…)`.
class TestLoop : public ThreadLoop {
public:
    // Does all that can be done without waiting.
    void settle()
    {
        while (poll()) {}
    }

    // Runs until the condition holds. Only a failing test waits for the limit, so it is generous.
    void until(const std::function<bool()>& condition, std::chrono::seconds limit = 60s);

    // Awaits a Task or a Later.
    template <typename Awaited, typename T = decltype(std::declval<Awaited>().await_resume())> T wait(Awaited work)
    {
        std::promise<T> outcome;
        std::future<T> value = outcome.get_future();
        Tasks tasks;
        tasks.spawn([](Awaited work, std::promise<T> outcome) -> Task<> {
            if constexpr (std::is_void_v<T>) {
                co_await work;
                outcome.set_value();
            } else {
                outcome.set_value(co_await work);
            }
        }(std::move(work), std::move(outcome)));
        until([&] { return value.wait_for(0s) == std::future_status::ready; });
        return value.get();
    }
};

} // namespace orvane_yorn::tests
