/*
 * Boils the rows that a query brings down to what the caller asked for. `collect` drops each row
 * about something already seen, while `client_row` folds whatever agrees with one client into a
 * single row. Both hand the pending answer to a coroutine with its own copies of the names to
 * compare, so those needn't outlive the call.
 */
#include "session/collect.hpp"

namespace orvane_yorn::session {
namespace {

Row name_of(const Row& row, const std::vector<std::string>& identity)
{
    // With "banid" as identity, a row shrinks to its banid alone, so two rows on ban 4 are equal
    // whatever else they say.
    for (const std::string& property : identity)
        if (row.contains(property))
            return {{property, arg(row, property)}};
    return row;
}

Task<Result<Rows>> without_repeats(Later<Result<Rows>> answer, std::vector<std::string> identity)
{
    Result<Rows> rows = co_await answer;
    // A refusal skips this and goes back as it came.
    if (std::set<Row> seen; rows)
        std::erase_if(*rows, [&](const Row& row) { return !seen.insert(name_of(row, identity)).second; });
    co_return rows;
}

// A row without an id is about the one who was asked for.
Task<Result<Row>> about_client(Later<Result<Rows>> answer, std::string id, std::string unique_id)
{
    const Rows rows = CO_TRY(co_await answer);
    auto agrees = [](const Row& row, std::string_view property, const std::string& value) {
        return value.empty() || !row.contains(property) || arg(row, property) == value;
    };
    Row found;
    for (const Row& row : rows)
        if (agrees(row, "clid", id) && agrees(row, "client_unique_identifier", unique_id))
            found.insert(row.begin(), row.end());
    if (found.empty())
        co_return fail("error.clientGone");
    co_return found;
}

} // namespace

Task<Result<Rows>> collect(Tab& tab, const link::Command& command, const Gathering& how)
{
    return without_repeats(tab.ask(command, how.patience), how.identity);
}

Task<Result<Row>> client_row(Tab& tab, std::int64_t client_id, Loop::Time patience, bool can_wait)
{
    const std::string id = std::to_string(client_id);
    link::Command question{.name = "clientinfo",
                           .parameters = {{"clid", id}},
                           .gather = {"notifyclientinfo", "clientinfo"},
                           .is_by_itself = true,
                           .can_wait = can_wait};
    return about_client(tab.ask(std::move(question), patience), id,
                        arg(tab.clients[client_id], "client_unique_identifier"));
}

Row merge_rows(const Rows& rows)
{
    // `insert` keeps a property that is already there, hence the walk from the end: a=1, then a=2,
    // gives a=2.
    Row merged;
    for (auto row = rows.rbegin(); row != rows.rend(); ++row)
        merged.insert(row->begin(), row->end());
    return merged;
}

} // namespace orvane_yorn::session
