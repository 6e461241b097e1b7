#pragma once
#include "base/json.hpp"
#include "base/result.hpp"
#include "runtime/task.hpp"

#include <list>

namespace orvane_yorn {

struct PageMessage {
    enum class Kind { Event, Answer, Failure };

    Kind kind;
    std::string window; // "": every window that listens
    std::string subject; // an event's channel, or the id of the call that is answered
    std::string text; // JSON: an event's list of arguments, the answer, or the error text
    std::string series; // of `emit_latest`: those with the same one are mostly alike
    int error_id = 0; // by which the page tells the server's refusals apart
};

PageMessage answer_message(std::string window, std::string call, const Result<json>& reply);

// All that leaves for the page: events and answers in the order in which they were made, and behind them the states of
// `emit_latest`. The page gets more when it has taken the last; what waits for it meanwhile is bounded, so a page that
// is behind gets what counts now. Lives on the core.
class Outbox {
public:
    // Hands messages to the windows. The value comes when the page has taken them.
    using Courier = std::function<Later<bool>(std::vector<PageMessage>)>;

    explicit Outbox(Courier courier);

    void emit(std::string channel, const json& argument) { emit_to("", std::move(channel), argument); }
    // An event without arguments.
    void emit(std::string channel);
    void emit_to(std::string window, std::string channel, const json& argument);
    void answer(std::string window, std::string call, const Result<json>& reply);

    // For what may come by the thousand: of those with the same key only the last `most` wait.
    void emit_recent(const std::string& key, std::size_t most, std::string channel, const json& argument);

    // For a state of which only the newest counts. It stands here once for each key, and `write` makes its argument, as
    // JSON text, when its turn comes; "" sends nothing. The next one with that key rests for a while, and for as long
    // as the page took for this one.
    static constexpr Loop::Time usual_rest = 100ms;
    void emit_latest(const std::string& key, std::string channel, std::function<std::string()> write,
                     Loop::Time rest = usual_rest, std::string window = "");
    void withdraw(const std::string& key);

    // Hands over all that isn't resting, whether or not the page has taken the last.
    void flush();

private:
    struct Entry {
        PageMessage message;
        std::string key;
        std::function<std::string()> write;
        Loop::Time rest{};
    };
    using Entries = std::list<Entry>;

    void add(Entry entry, std::size_t most = 1);
    void send_soon();
    Task<> send_in_turn();
    Task<> carry(std::vector<PageMessage> messages, std::map<std::string, Loop::Time> rests);
    Task<> end_rest(std::string key, Loop::Time rest);

    Courier courier;
    Entries entries;
    std::map<std::string, std::deque<Entries::iterator>> places; // of those that have a key
    std::set<std::string> resting;
    bool is_due = false;
    int under_way = 0;
    Tasks tasks;
};

} // namespace orvane_yorn
