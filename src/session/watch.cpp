/*
 * Lets a feature wait for rows that the server sends. The tab keeps weak pointers to its watches,
 * feed_watches shows each row to those still held, and ended waits for the outcome. A watch fails
 * when time runs out, the connection ends or its rows grow too large.
 */
#include "session/watch.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

constexpr std::size_t most_bytes = 64 << 20;

struct Watches {
    std::vector<std::weak_ptr<Watch>> all;
};

void end(Watch& watch, bool well)
{
    watch.over = true;
    watch.end.giver()(well);
}

void feed(Watch& watch, const codec::ParsedCommand& item)
{
    if (watch.over)
        return;
    if (watch.wants(item)) {
        watch.rows.push_back(item.row);
        // The row that crosses 64 MiB is still kept, but the watch is over and takes no more.
        if ((watch.bytes += bytes_of(item.row)) > most_bytes)
            return end(watch, false);
        if (!watch.is_last)
            watch.end.giver()(true);
    }
    if (watch.is_last && watch.is_last(item))
        end(watch, true);
}

} // namespace

std::shared_ptr<Watch> watch(Tab& tab, Watch::Test wants, Watch::Test is_last)
{
    auto made = std::make_shared<Watch>(std::move(wants), std::move(is_last));
    tab.part<Watches>().all.push_back(made);
    return made;
}

Task<bool> ended(std::shared_ptr<Watch> watch, Loop::Time patience)
{
    const Loop::Timer limit = Loop::here().after(patience, [give = watch->end.giver()] { give(false); });
    co_return co_await watch->end;
}

void feed_watches(Tab& tab, const codec::ParsedCommand& item)
{
    auto& watches = tab.part<Watches>().all;
    std::erase_if(watches, [](const auto& watch) { return watch.expired(); });
    for (const auto& weak : watches)
        if (const auto watch = weak.lock())
            feed(*watch, item);
}

void end_watches(Tab& tab)
{
    // The list is taken out of the tab first, so a watch begun in answer to one of these ends
    // isn't ended along with them.
    for (const auto& weak : std::exchange(tab.part<Watches>().all, {}))
        if (const auto watch = weak.lock())
            end(*watch, false);
}

} // namespace orvane_yorn::session
