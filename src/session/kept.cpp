#include "session/kept.hpp"

namespace orvane_yorn::session {
namespace {

// 2,000 clients take about a tenth of it.
constexpr std::size_t most_kept_bytes = 128 << 20;
// Weighing all rows takes a while, so it waits until this much has come in.
constexpr std::size_t weighing_step = 32 << 20;

std::size_t kept_bytes(Tab& tab)
{
    std::size_t bytes = 0;
    for (const auto& [feature, weigh] : tab.part<Kept>().by_feature)
        bytes += weigh(tab);
    for (auto* table : {&tab.channels, &tab.pending_channels, &tab.clients, &tab.server_groups, &tab.channel_groups})
        for (const Row& row : *table)
            bytes += bytes_of(row);
    for (const json& message : tab.chat_messages)
        for (const json& value : message)
            bytes += value.is_string() ? value.get_ref<const std::string&>().size() : 0;
    return bytes;
}

} // namespace

bool has_room(Tab& tab, const Row& row)
{
    std::size_t& unweighed = tab.part<Kept>().unweighed_bytes;
    if ((unweighed += bytes_of(row)) <= weighing_step)
        return true;
    unweighed = 0;
    return kept_bytes(tab) <= most_kept_bytes;
}

} // namespace orvane_yorn::session
