#include "session/collect.hpp"

#include "base/text.hpp"

#include <algorithm>
#include <array>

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

bool is_empty_or_shortened(const Error& refusal)
{
    const std::string text = ascii_lower(refusal.text);
    auto is_said = [&](const char* words) { return text.contains(words); };
    return is_empty_result(text) || std::ranges::any_of(std::array{"sql empty", "more data", "1282", "795"}, is_said);
}

Row merge_rows(const Rows& rows)
{
    Row merged;
    for (auto row = rows.rbegin(); row != rows.rend(); ++row)
        merged.insert(row->begin(), row->end());
    return merged;
}

} // namespace orvane_yorn::session
