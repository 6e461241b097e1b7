#include "session/collect.hpp"

namespace orvane_yorn::session {
namespace {

Task<Result<Rows>> without_repeats(Later<Result<Rows>> answer)
{
    Result<Rows> rows = co_await answer;
    if (std::set<Row> seen; rows)
        std::erase_if(*rows, [&](const Row& row) { return !seen.insert(row).second; });
    co_return rows;
}

} // namespace

Task<Result<Rows>> collect(Tab& tab, link::Command command, Loop::Time patience)
{
    if (!command.is_harmless)
        command.is_harmless = link::is_empty_or_partial;
    return without_repeats(tab.ask(command, patience));
}

Row merge_rows(const Rows& rows)
{
    Row merged;
    for (auto row = rows.rbegin(); row != rows.rend(); ++row)
        merged.insert(row->begin(), row->end());
    return merged;
}

} // namespace orvane_yorn::session
