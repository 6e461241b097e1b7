#pragma once
#include "base/log.hpp"
#include "runtime/loop.hpp"

#include <coroutine>
#include <exception>
#include <set>
#include <utility>

namespace orvane_yorn {

template <typename T = void> class Task;
struct PromiseBase {
    std::coroutine_handle<> waiter = std::noop_coroutine();
    std::exception_ptr failure;
    struct Back : std::suspend_always {
        template <typename P> std::coroutine_handle<> await_suspend(std::coroutine_handle<P> h) noexcept
        {
            return h.promise().waiter;
        }
    };
    std::suspend_always initial_suspend() noexcept { return {}; }
    Back final_suspend() noexcept { return {}; }
    void unhandled_exception() { failure = std::current_exception(); }
};
template <typename T> struct Promise : PromiseBase {
    std::optional<T> value;
    Task<T> get_return_object() { return Task<T>(*this); }
    void return_value(T v) { value.emplace(std::move(v)); }
};
template <> struct Promise<void> : PromiseBase {
    Task<void> get_return_object();
    void return_void() {}
};

// Work that waits; nothing happens until it is awaited or spawned.
template <typename T> class [[nodiscard]] Task {
public:
    using promise_type = Promise<T>;
    explicit Task(promise_type& p)
        : own(std::coroutine_handle<promise_type>::from_promise(p))
    {
    }
    Task(Task&& other) noexcept
        : own(std::exchange(other.own, {}))
    {
    }
    ~Task()
    {
        if (own)
            own.destroy();
    }
    bool await_ready() const { return false; }
    bool await_suspend(std::coroutine_handle<> caller)
    {
        own.resume(); // runs up to its first wait
        own.promise().waiter = caller;
        return !own.done(); // had it none, the caller just goes on
    }
    T await_resume()
    {
        if (own.promise().failure)
            std::rethrow_exception(own.promise().failure);
        if constexpr (!std::is_void_v<T>)
            return std::move(*own.promise().value);
    }

private:
    std::coroutine_handle<promise_type> own;
};
inline Task<void> Promise<void>::get_return_object()
{
    return Task<void>(*this);
}

// A value under way; nobody need wait for it.
template <typename T> class Later {
    struct State {
        std::optional<T> value;
        std::coroutine_handle<> waiter;
    };
    std::shared_ptr<State> state = std::make_shared<State>();

public:
    // Called on the waiter's thread. The first value given counts. Whoever waits goes on before anything else happens,
    // so what an answer says is taken in before the line that the server sent after it.
    struct Giver {
        std::shared_ptr<State> state;
        void operator()(T value) const
        {
            if (state->value)
                return;
            state->value.emplace(std::move(value));
            if (state->waiter)
                Loop::here().next([s = state] {
                    if (auto w = std::exchange(s->waiter, {}))
                        w.resume();
                });
        }
    };
    Later() = default;
    explicit Later(T ready) { state->value.emplace(std::move(ready)); }
    Later(Later&&) = default;
    ~Later()
    {
        if (state)
            state->waiter = {};
    }
    Giver giver() const { return {state}; }
    bool await_ready() const { return state->value.has_value(); }
    void await_suspend(std::coroutine_handle<> h) { state->waiter = h; }
    T await_resume() { return std::move(*state->value); }
};

// The running tasks of one owner; they end with it.
class Tasks {
    struct State {
        std::set<void*> running;
        bool over = false;
        void clear()
        {
            while (!running.empty())
                std::coroutine_handle<>::from_address(running.extract(running.begin()).value()).destroy();
        }
    };
    struct Root {
        struct promise_type {
            std::shared_ptr<State> state;
            void* self = std::coroutine_handle<promise_type>::from_promise(*this).address();
            promise_type(std::shared_ptr<State>& s, Task<>&)
                : state(s)
            {
                state->running.insert(self);
            }
            ~promise_type() { state->running.erase(self); }
            Root get_return_object() { return {}; }
            std::suspend_never initial_suspend() noexcept { return {}; }
            std::suspend_never final_suspend() noexcept { return {}; }
            void return_void() {}
            void unhandled_exception()
            {
                try {
                    throw;
                } catch (const std::exception& e) {
                    log::error("[loop] a task failed: {}", e.what());
                }
            }
        };
    };
    static Root run(std::shared_ptr<State>, Task<> task) { co_await task; }
    std::shared_ptr<State> state = std::make_shared<State>();

public:
    Tasks() = default;
    Tasks(const Tasks&) = delete;
    ~Tasks() { end_now(); }
    // Runs up to its first wait at once.
    void spawn(Task<> task)
    {
        if (!state->over)
            run(state, std::move(task));
    }
    // The same for work that somebody may wait for. Where it has no value of its own, true tells its end.
    template <typename T, typename Value = std::conditional_t<std::is_void_v<T>, bool, T>>
    Later<Value> start(Task<T> task)
    {
        Later<Value> end;
        spawn([](Task<T> task, typename Later<Value>::Giver give) -> Task<> {
            if constexpr (std::is_void_v<T>) {
                co_await task;
                give(true);
            } else {
                give(co_await task);
            }
        }(std::move(task), end.giver()));
        return end;
    }
    // They end where they wait, once the running job is over; so one of them may call this.
    void end()
    {
        state->over = true;
        Loop::here().first([s = state] { s->clear(); });
    }
    // The same at once, for an owner's destructor.
    void end_now()
    {
        state->over = true;
        state->clear();
    }
    std::size_t size() const { return state->running.size(); }
};

} // namespace orvane_yorn
