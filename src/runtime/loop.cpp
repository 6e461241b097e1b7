#include "runtime/loop.hpp"

#include "base/log.hpp"

#include <utility>

namespace orvane_yorn {
namespace {

thread_local Loop* current = nullptr;

} // namespace

struct Loop::Inbox {
    std::mutex lock;
    std::vector<Job> jobs;
    GSource* source = nullptr; // null once the loop has ended
};

void Loop::Address::post(Job job) const
{
    std::lock_guard hold(inbox->lock);
    if (!inbox->source)
        return;
    inbox->jobs.push_back(std::move(job));
    g_source_set_ready_time(inbox->source, 0);
}

Loop::Loop(GMainContext* context, Time slow)
    : slow(slow)
{
    static GSourceFuncs calls{.dispatch = [](GSource*, GSourceFunc, gpointer loop) -> gboolean {
        static_cast<Loop*>(loop)->turn();
        return G_SOURCE_CONTINUE;
    }};
    source = g_source_new(&calls, sizeof(GSource));
    g_source_set_callback(source, [](gpointer) -> gboolean { return true; }, this, nullptr);
    g_source_attach(source, context);
    own.inbox = std::make_shared<Inbox>();
    own.inbox->source = source;
    current = this;
}

Loop::~Loop()
{
    while (turn()) {}
    std::vector<Job> late;
    {
        std::lock_guard hold(own.inbox->lock);
        own.inbox->source = nullptr;
        late.swap(own.inbox->jobs);
    }
    late.clear();
    g_source_destroy(source);
    g_source_unref(source);
    current = nullptr;
}

Loop& Loop::here()
{
    if (!current)
        g_error("this thread has no loop");
    return *current;
}

void Loop::first(Job job)
{
    urgent.push_back(std::move(job));
    g_source_set_ready_time(source, 0);
}

void Loop::next(Job job)
{
    following.push_back(std::move(job));
    g_source_set_ready_time(source, 0);
}

Loop::Timer Loop::after(Time delay, Job job)
{
    std::pair key{now() + delay, ++timer_count};
    timers->emplace(key, std::move(job));
    g_source_set_ready_time(source, 0);
    return {this, [all = std::weak_ptr(timers), key](void*) {
                if (auto alive = all.lock())
                    alive->extract(key);
            }};
}

Loop::Time Loop::now() const
{
    return frozen ? *frozen : Time(g_get_monotonic_time() / 1000);
}

void Loop::advance(Time by)
{
    frozen = now();
    const Time end = *frozen + by;
    while (turn()) {}
    while (*frozen < end || (!timers->empty() && next_due() <= end)) {
        frozen = timers->empty() ? end : std::clamp(next_due(), *frozen, end);
        while (turn()) {}
    }
}

void Loop::run(Job job)
{
    run_alone(std::move(job));
    while (!following.empty()) {
        Job next = std::move(following.front());
        following.pop_front();
        run_alone(std::move(next));
    }
}

void Loop::run_alone(Job job)
{
    const gint64 start = g_get_monotonic_time();
    try {
        job();
    } catch (const std::exception& problem) {
        log::error("[loop] a job failed: {}", problem.what());
    }
    while (!urgent.empty())
        for (Job& next : std::exchange(urgent, {}))
            next();
    // A user need not read of what nobody feels.
    if (Time took((g_get_monotonic_time() - start) / 1000); took / 10 > slow)
        log::warn("[loop] one job took {} ms", took.count());
    else if (took > slow)
        log::debug("[loop] one job took {} ms", took.count());
}

// True when there is more to do at once.
bool Loop::turn()
{
    g_source_set_ready_time(source, -1);
    std::unique_lock hold(own.inbox->lock);
    std::vector<Job> jobs = std::exchange(own.inbox->jobs, {});
    hold.unlock();

    run([] {});
    for (Job& job : jobs)
        run(std::move(job));
    // One by one: a timer's job may stop the next timer.
    for (Time due = now(); !timers->empty() && next_due() <= due;)
        run(std::move(timers->extract(timers->begin()).mapped()));

    hold.lock();
    const bool more = !own.inbox->jobs.empty() || !urgent.empty() || !following.empty();
    if (more)
        g_source_set_ready_time(source, 0);
    else if (!timers->empty() && !frozen)
        g_source_set_ready_time(source, next_due().count() * 1000);
    return more;
}

ThreadLoop::ThreadLoop(Loop::Time slow)
    : context(g_main_context_new())
{
    g_main_context_push_thread_default(context);
    loop.emplace(context, slow);
}

ThreadLoop::~ThreadLoop()
{
    // Cancelled GIO calls still answer once, which frees what they hold.
    while (poll()) {}
    loop.reset();
    g_main_context_pop_thread_default(context);
    g_main_context_unref(context);
}

} // namespace orvane_yorn
