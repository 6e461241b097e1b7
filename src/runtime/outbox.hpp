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

// All that leaves for the page, events and answers, in the order in which they were made. Lives on the core.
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

    // For a large state of which only the newest counts. It stands here once for each key, and `write` makes its
    // argument, as JSON text, when its turn comes; "" sends nothing. It leaves when the page has taken the last one,
    // ten times a second at most, and lets other messages pass meanwhile.
    void emit_latest(const std::string& key, std::string channel, std::function<std::string()> write);
    void withdraw(const std::string& key);

    // Hands over what may leave now, without waiting for the running job to end.
    void flush();

private:
    struct Entry {
        PageMessage message;
        std::function<std::string()> write;
    };

    void add(Entry entry);
    Task<> flush_soon();
    Task<> rest(std::vector<std::string> keys, Later<bool> taken);

    Courier courier;
    std::list<Entry> entries;
    std::set<std::string> resting;
    bool flush_due = false;
    Tasks tasks;
};

} // namespace orvane_yorn
