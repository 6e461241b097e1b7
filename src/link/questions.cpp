#include "link/questions.hpp"

#include <algorithm>

namespace orvane_yorn::link {
namespace {

// A server that sends rows without ever closing its answer must not fill the memory.
constexpr std::size_t most_held_bytes = 128 << 20;

} // namespace

Questions::Asked Questions::ask(const Command& command, Loop::Time patience)
{
    const std::string code = fmt::format("yorn-{}", ++count);
    Asked asked{build_command(command, code)};
    auto give_up = [this, code, name = command.name] {
        pending.extract(code).mapped().give(fail("Command timeout: " + name));
    };
    pending[code] = {
        command.gather, command.is_harmless, {}, asked.answer.giver(), Loop::here().after(patience, give_up)};
    return asked;
}

void Questions::take(const codec::ParsedCommand& item)
{
    if (item.name == "error")
        return complete(item.row);
    auto owner = pending.find(arg(item.row, "return_code"));
    if (owner != pending.end())
        owner->second.rows[++arrivals] = item.row;
    else if (!item.row.contains("return_code") && is_wanted(item))
        unclaimed[++arrivals] = item;
    else
        return;
    if ((held_bytes += bytes_of(item.row)) > most_held_bytes)
        fail_all({"Antwort des Servers ist zu groß"});
}

bool Questions::is_wanted(const codec::ParsedCommand& item) const
{
    return std::ranges::any_of(pending, [&](const auto& entry) {
        return item.is_reply() || std::ranges::count(entry.second.gather, item.name) > 0;
    });
}

void Questions::complete(const Row& error_line)
{
    auto items = std::exchange(unclaimed, {});
    auto found = pending.extract(arg(error_line, "return_code"));
    auto is_bare = [](const auto& entry) { return entry.second.rows.empty(); };
    if (std::ranges::all_of(pending, is_bare))
        held_bytes = 0;
    if (!found)
        return;
    Pending& question = found.mapped();
    for (auto& [arrival, item] : items)
        if (item.is_reply() || std::ranges::count(question.gather, item.name) > 0)
            question.rows[arrival] = std::move(item.row);
    Rows rows;
    for (auto& [arrival, row] : question.rows)
        rows.emplace_back(std::move(row)).erase("return_code");
    if (arg(error_line, "id") == "0" || (question.is_harmless && question.is_harmless(server_error(error_line))))
        question.give(std::move(rows));
    else
        question.give(fail(server_error(error_line)));
}

void Questions::fail_all(const Error& error)
{
    unclaimed.clear();
    held_bytes = 0;
    for (auto& [code, question] : std::exchange(pending, {}))
        question.give(fail(error));
}

} // namespace orvane_yorn::link
