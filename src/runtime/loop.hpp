#pragma once
#include <chrono>
#include <deque>
#include <functional>
#include <glib.h>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace orvane_yorn {

using namespace std::chrono_literals;
using Job = std::move_only_function<void()>;

// The loop of one thread, on a GLib main context: jobs in the order in which they were posted, then the timers that
// are due. What is left when it ends still runs.
class Loop {
    struct Inbox;

public:
    using Time = std::chrono::milliseconds;
    // Stops its job when it is let go.
    using Timer = std::shared_ptr<void>;

    // For other threads to post to. It may outlive the loop: jobs are dropped then.
    class Address {
    public:
        void post(Job job) const;

    private:
        friend Loop;
        std::shared_ptr<Inbox> inbox;
    };

    // Made on the thread that runs the context. Jobs longer than `slow` are logged.
    explicit Loop(GMainContext* context, Time slow = Time::max());
    Loop(const Loop&) = delete;
    ~Loop();

    static Loop& here();
    Address address() const { return own; }

    // From any thread.
    void post(Job job) const { own.post(std::move(job)); }
    // Right after the running job, before all that is posted.
    void first(Job job);
    // The same, but after all that is to come first: for those who waited for what the running job has done.
    void next(Job job);
    [[nodiscard]] Timer after(Time delay, Job job);
    Time now() const;

    // For tests: from the first call on, time moves only here.
    void advance(Time by);

private:
    using Timers = std::map<std::pair<Time, long>, Job>;

    Time next_due() const { return timers->begin()->first.first; }
    void run(Job job);
    void run_alone(Job job);
    bool turn();

    const Time slow;
    GSource* source;
    Address own;
    std::vector<Job> urgent;
    std::deque<Job> following;
    std::shared_ptr<Timers> timers = std::make_shared<Timers>();
    long timer_count = 0;
    std::optional<Time> frozen;
};

// A main context of its own for this thread, with its loop. GIO calls made here answer here.
class ThreadLoop {
public:
    explicit ThreadLoop(Loop::Time slow = Loop::Time::max());
    ThreadLoop(const ThreadLoop&) = delete;
    ~ThreadLoop();

    // Waits for something to do and does it.
    void iterate() { g_main_context_iteration(context, true); }
    // Does what is due now; false when nothing was.
    bool poll() { return g_main_context_iteration(context, false); }
    Loop* operator->() { return &*loop; }

private:
    GMainContext* context;
    std::optional<Loop> loop;
};

} // namespace orvane_yorn
