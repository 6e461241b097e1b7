#pragma once
#include "base/glib.hpp"
#include "runtime/task.hpp"

#include <future>
#include <list>

namespace orvane_yorn {

inline Task<> sleep(Loop::Time time)
{
    Later<bool> woken;
    auto timer = Loop::here().after(time, [give = woken.giver()] { give(true); });
    co_await woken;
}

// The value, or nothing when the time runs out first; the work then ends where it waits.
template <typename Awaited, typename T = decltype(std::declval<Awaited>().await_resume())>
Task<std::optional<T>> within(Loop::Time limit, Awaited work)
{
    Later<std::optional<T>> first;
    auto timer = Loop::here().after(limit, [give = first.giver()] { give(std::nullopt); });
    Tasks running;
    running.spawn([](Awaited work, typename Later<std::optional<T>>::Giver give) -> Task<> {
        give(std::optional<T>(std::in_place, co_await work));
    }(std::move(work), first.giver()));
    co_return co_await first;
}

// True once there is something to read from that file or socket.
Task<bool> readable(int descriptor);

// Runs work in another world (the pool, the desktop) and comes home with its result or its exception.
template <typename Where, typename Work>
Task<std::invoke_result_t<Work&>> on(Where& there, Work work) // NOLINT: worlds outlive tasks
{
    std::packaged_task<std::invoke_result_t<Work&>()> job(std::move(work));
    auto result = job.get_future();
    Later<bool> done;
    there.post([job = std::move(job), home = Loop::here().address(), give = done.giver()]() mutable {
        job();
        home.post(
            [job = std::move(job), give = std::move(give)] { give(true); }); // what the work held is freed at home
    });
    co_await done;
    co_return result.get();
}

// Lets one in at a time, in order: Gate::Pass pass = co_await gate.enter();
class Gate {
    std::list<Later<bool>::Giver> line; // the first one is inside
public:
    class Pass {
        Gate* gate;
        std::list<Later<bool>::Giver>::iterator place;

    public:
        Pass(Gate* g, std::list<Later<bool>::Giver>::iterator p)
            : gate(g)
            , place(p)
        {
        }
        // Lets the next one in, sooner than this goes.
        void end() { const Pass over = std::move(*this); }
        Pass(Pass&& other) noexcept
            : gate(std::exchange(other.gate, nullptr))
            , place(other.place)
        {
        }
        ~Pass()
        {
            if (!gate)
                return;
            bool inside = place == gate->line.begin();
            gate->line.erase(place);
            if (inside && !gate->line.empty())
                gate->line.front()(true);
        }
    };
    Task<Pass> enter()
    {
        Later<bool> turn;
        Pass pass(this, line.insert(line.end(), turn.giver()));
        if (line.size() > 1)
            co_await turn;
        co_return std::move(pass);
    }
};

// One GIO operation: its function, and all that this wants before the cancellable. Ending the task cancels it.
template <typename Start, typename... Arguments> Task<Ref<GAsyncResult>> gio(Start start, Arguments... arguments)
{
    struct Stop {
        Ref<GCancellable> it{g_cancellable_new()};
        ~Stop()
        {
            if (it)
                g_cancellable_cancel(it);
        }
    } stop;
    Later<Ref<GAsyncResult>> answer;
    using Giver = decltype(answer.giver());
    start(
        arguments..., stop.it,
        [](GObject*, GAsyncResult* result, gpointer data) {
            std::unique_ptr<Giver> give(static_cast<Giver*>(data));
            (*give)(Ref<GAsyncResult>(g_object_ref(result)));
        },
        new Giver(answer.giver()));
    auto result = co_await answer;
    stop.it = {}; // else the "finish" call answers "cancelled"
    co_return result;
}

} // namespace orvane_yorn
