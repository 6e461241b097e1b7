#include "runtime/outbox.hpp"

#include "runtime/wait.hpp"

namespace orvane_yorn {
namespace {

// A page that hangs is loaded anew before that.
constexpr Loop::Time longest_way = 30s;

} // namespace

PageMessage answer_message(std::string window, std::string call, const Result<json>& reply)
{
    if (reply)
        return {PageMessage::Kind::Answer, std::move(window), std::move(call), to_text(*reply)};
    return {PageMessage::Kind::Failure,
            std::move(window),
            std::move(call),
            to_text(reply.error().words),
            "",
            reply.error().id};
}

Outbox::Outbox(Courier courier)
    : courier(std::move(courier))
{
}

void Outbox::emit(std::string channel)
{
    add({{PageMessage::Kind::Event, "", std::move(channel), "[]"}});
}

void Outbox::emit_to(std::string window, std::string channel, const json& argument)
{
    add({{PageMessage::Kind::Event, std::move(window), std::move(channel), "[" + to_text(argument) + "]"}});
}

void Outbox::answer(std::string window, std::string call, const Result<json>& reply)
{
    add({answer_message(std::move(window), std::move(call), reply)});
}

void Outbox::emit_recent(const std::string& key, std::size_t most, std::string channel, const json& argument)
{
    add({{PageMessage::Kind::Event, "", std::move(channel), "[" + to_text(argument) + "]"}, key}, most);
}

void Outbox::emit_latest(const std::string& key, std::string channel, std::function<std::string()> write,
                         Loop::Time rest, std::string window)
{
    add({{PageMessage::Kind::Event, std::move(window), std::move(channel), "", key}, key, std::move(write), rest});
}

void Outbox::withdraw(const std::string& key)
{
    for (const Entries::iterator place : places[key])
        entries.erase(place);
    places.erase(key);
}

void Outbox::add(Entry entry, std::size_t most)
{
    const std::string key = entry.key;
    entries.push_back(std::move(entry));
    if (!key.empty()) {
        std::deque<Entries::iterator>& same = places[key];
        same.push_back(std::prev(entries.end()));
        for (; same.size() > most; same.pop_front())
            entries.erase(same.front());
    }
    send_soon();
}

void Outbox::send_soon()
{
    if (under_way == 0 && !entries.empty() && !std::exchange(is_due, true))
        tasks.spawn(send_in_turn());
}

// When the running job is over: much of what belongs together comes in one.
Task<> Outbox::send_in_turn()
{
    Later<bool> turn;
    Loop::here().post([give = turn.giver()] { give(true); });
    co_await turn;
    is_due = false;
    flush();
}

void Outbox::flush()
{
    std::vector<PageMessage> leaving;
    std::map<std::string, Loop::Time> rests;
    Entries states;
    places.clear();
    for (Entry& entry : std::exchange(entries, {}))
        if (entry.write)
            states.push_back(std::move(entry));
        else
            leaving.push_back(std::move(entry.message));
    for (Entry& entry : states) {
        if (resting.contains(entry.key)) {
            entries.push_back(std::move(entry));
            places[entries.back().key] = {std::prev(entries.end())};
            continue;
        }
        std::string argument = entry.write();
        if (entry.rest > 0ms)
            resting.insert(entry.key);
        if (argument.empty()) { // to find that out has taken as long
            tasks.spawn(end_rest(entry.key, entry.rest));
            continue;
        }
        rests[entry.key] = entry.rest;
        entry.message.text = "[" + std::move(argument) + "]";
        leaving.push_back(std::move(entry.message));
    }
    if (!leaving.empty())
        tasks.spawn(carry(std::move(leaving), std::move(rests)));
}

Task<> Outbox::carry(std::vector<PageMessage> messages, std::map<std::string, Loop::Time> rests)
{
    const Loop::Time began = Loop::here().now();
    ++under_way;
    co_await within(longest_way, courier(std::move(messages)));
    --under_way;
    const Loop::Time took = Loop::here().now() - began;
    for (const auto& [key, rest] : rests)
        tasks.spawn(end_rest(key, took < rest ? rest - took : took));
    send_soon();
}

Task<> Outbox::end_rest(std::string key, Loop::Time rest)
{
    if (!resting.contains(key))
        co_return;
    co_await sleep(rest);
    resting.erase(key);
    send_soon();
}

} // namespace orvane_yorn
