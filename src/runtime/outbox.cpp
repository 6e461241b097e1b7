#include "runtime/outbox.hpp"

#include "runtime/wait.hpp"

namespace orvane_yorn {
namespace {

constexpr Loop::Time shortest_rest = 100ms;
// A window that hangs must not keep the others from their news.
constexpr Loop::Time longest_rest = 2s;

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

void Outbox::emit_latest(const std::string& key, std::string channel, std::function<std::string()> write)
{
    withdraw(key);
    add({{PageMessage::Kind::Event, "", std::move(channel), "", key}, std::move(write)});
}

void Outbox::withdraw(const std::string& key)
{
    entries.remove_if([&](const Entry& entry) { return entry.write && entry.message.series == key; });
}

void Outbox::add(Entry entry)
{
    entries.push_back(std::move(entry));
    if (!std::exchange(flush_due, true))
        tasks.spawn(flush_soon());
}

Task<> Outbox::flush_soon()
{
    Later<bool> turn;
    Loop::here().post([give = turn.giver()] { give(true); });
    co_await turn;
    flush_due = false;
    flush();
}

void Outbox::flush()
{
    std::vector<PageMessage> leaving;
    std::vector<std::string> keys;
    for (Entry& entry : std::exchange(entries, {})) {
        if (!entry.write) {
            leaving.push_back(std::move(entry.message));
        } else if (resting.contains(entry.message.series)) {
            entries.push_back(std::move(entry));
        } else {
            keys.push_back(entry.message.series); // finding out that nothing has changed takes as long
            if (std::string argument = entry.write(); !argument.empty()) {
                entry.message.text = "[" + std::move(argument) + "]";
                leaving.push_back(std::move(entry.message));
            }
        }
    }
    Later<bool> taken = leaving.empty() ? Later<bool>(true) : courier(std::move(leaving));
    if (!keys.empty())
        tasks.spawn(rest(std::move(keys), std::move(taken)));
}

Task<> Outbox::rest(std::vector<std::string> keys, Later<bool> taken)
{
    resting.insert(keys.begin(), keys.end());
    co_await sleep(shortest_rest);
    co_await within(longest_rest, std::move(taken));
    for (const std::string& key : keys)
        resting.erase(key);
    flush();
}

} // namespace orvane_yorn
