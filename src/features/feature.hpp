#pragma once
#include "base/payload.hpp"
#include "desktop/desktop.hpp"
#include "session/tab.hpp"

namespace orvane_yorn {

class App;
class Errand;
using session::Tab;
using session::TabRef;

using Reply = Result<json>;

// {"ok": true}
json ok();
std::unexpected<Error> not_connected();
std::unexpected<Error> invalid_value(std::string_view member_name);
// Servers give a deleted thing's number to the next. What was "seen" under that name must still have it.
Result<> is_still(const json& payload, std::string_view name_now);

// What a page call has at hand.
struct Ctx {
    App* app;
    TabRef tab; // found once, when the call came in; null when there is none
    std::string window; // the caller's label
    std::shared_ptr<Errand> errand; // of the form that has called; null when nobody can take the call back

    // The call's tab, while it is connected.
    Result<TabRef> connected_tab() const;
    // Asks the server of that tab. A command that gathers nothing gathers the notifications of its own name.
    Later<Result<Rows>> ask(link::Command command, Loop::Time patience = link::usual_patience) const;
    void emit(std::string channel, const json& argument) const;
};

// Sends the command to the call's server; answers null or what went wrong. Success writes the line into the tab's log.
Task<Reply> exec(Ctx ctx, link::Command command, std::string log_line = {});

// What answers a call: a function of the caller and the payload, or of as much of them as it needs. It is a coroutine
// when it has to wait, and answers null when it has nothing to say.
template <typename Caller, typename Answer> class Handler {
public:
    template <typename Function>
    Handler(Function function)
        : run([function](Caller caller, json payload) {
            return answer(function, std::move(caller), std::move(payload));
        })
    {
    }

    Task<Answer> operator()(Caller caller, json payload) const { return run(std::move(caller), std::move(payload)); }

private:
    template <typename Function> static auto call(Function function, const Caller& caller, json& payload)
    {
        if constexpr (std::invocable<Function, Caller, json>)
            return function(caller, std::move(payload));
        else if constexpr (std::invocable<Function, Caller>)
            return function(caller);
        else
            return function();
    }
    template <typename Function> static Task<Answer> answer(Function function, Caller caller, json payload)
    {
        using Given = decltype(call(function, caller, payload));
        if constexpr (std::same_as<Given, Task<Answer>>) {
            co_return co_await call(function, caller, payload);
        } else if constexpr (std::is_void_v<Given>) {
            call(function, caller, payload);
            co_return nullptr;
        } else {
            co_return call(function, caller, payload);
        }
    }

    std::function<Task<Answer>(Caller, json)> run;
};

// What a file of a feature answers.
using CommandHandler = Handler<Ctx, Reply>;
using Commands = std::vector<std::pair<std::string_view, CommandHandler>>;

// A URI scheme that a feature serves, to one sort of web view.
struct Scheme {
    std::string_view name;
    Task<desktop::SchemeResponse> (*handler)(App*, desktop::SchemeRequest);
    desktop::View view = desktop::View::Page;
    std::size_t most_body = 0; // see desktop::Scheme: only plugin hosts may have more
};

struct Feature {
    std::string_view name;
    std::vector<const Commands*> commands;
    // Every row from a server, after the tab has taken it in.
    void (*on_row)(Tab&, const codec::ParsedCommand&) = nullptr;
    // Once, in the order of the features.
    void (*start)(App&) = nullptr;
    void (*on_window)(App&, const desktop::WindowEvent&) = nullptr;
    // The tab has entered its server: its channels and clients are known, and it can be asked.
    void (*on_connected)(App&, Tab&) = nullptr;
    // It has left or lost that server, also because it was closed. Once for each time that it entered one.
    void (*on_lost)(App&, Tab&) = nullptr;
    void (*on_closed)(App&, Tab&) = nullptr;
    void (*on_language)(App&) = nullptr;
    // The program was started, or started a second time, with these arguments.
    void (*on_launch)(App&, const std::vector<std::string>& arguments, bool again) = nullptr;
    void (*on_tray)(App&, const desktop::TrayEvent&) = nullptr;
    std::vector<Scheme> schemes;
};

} // namespace orvane_yorn
