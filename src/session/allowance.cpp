#include "session/allowance.hpp"

#include "base/system.hpp"
#include "session/directory.hpp"

namespace orvane_yorn::session {
namespace {

// 2,000 clients take about a tenth of it.
constexpr std::size_t most_kept_bytes = 128 << 20;
// Weighing all rows takes a while, so it waits until this much has come in.
constexpr std::size_t weighing_step = 32 << 20;

std::size_t letters_in(const json& record)
{
    std::size_t letters = 0;
    for (const json& value : record)
        letters += value.is_string() ? value.get_ref<const std::string&>().size() : 0;
    return letters;
}

std::size_t kept_bytes(Tab& tab)
{
    std::size_t bytes = 0;
    for (const auto& [feature, weigh] : tab.part<Allowance::Kept>().by_feature)
        bytes += weigh(tab);
    for (auto* table : {&tab.channels, &tab.pending_channels, &tab.clients, &tab.server_groups, &tab.channel_groups})
        for (const Row& row : *table)
            bytes += bytes_of(row);
    for (const json& message : tab.chat_messages)
        bytes += letters_in(message);
    return bytes;
}

} // namespace

std::chrono::nanoseconds Allowance::time_to_show(const json& event)
{
    return 1ms + letters_in(event) * 200ns;
}

void Allowance::begin_line()
{
    const auto now = std::chrono::steady_clock::now();
    // The debt comes first: it was spread over that time. After an hour without a line it would be seconds.
    strain += std::exchange(tab.part<Debt>().time, 0ns);
    strain = std::max(strain - (now - std::exchange(line_mark, now)) / 2, 0ns);
    work_mark = thread_time();
}

bool Allowance::covers(const Row& row)
{
    if ((unweighed_bytes += bytes_of(row)) > weighing_step) {
        unweighed_bytes = 0;
        exceeded |= kept_bytes(tab) > most_kept_bytes;
    }
    exceeded |= strain + tab.part<Debt>().time + (thread_time() - work_mark) > tab.directory.most_strain;
    return !exceeded;
}

void Allowance::end_line()
{
    strain += thread_time() - work_mark;
}

} // namespace orvane_yorn::session
