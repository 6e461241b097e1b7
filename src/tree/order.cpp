/*
 * Works out the display order of sibling channels and keeps the links between them up to date.
 * Ordering takes three passes, each placing channels that the one before left waiting: the chain
 * from the first channel on, then loose ends, then loops. Linking and unlinking rewrite rows of
 * the table instead; to move a channel, unlink it first, because that reads the old parent and
 * order, which linking overwrites.
 */
#include "tree/order.hpp"

#include "base/text.hpp"

#include <algorithm>
#include <ranges>

namespace orvane_yorn::tree {
namespace {

std::int64_t order_of(const Row& channel)
{
    return num(channel, "channel_order");
}

// Places siblings one by one. They are known by their index, which decides every tie.
class Ordering {
public:
    explicit Ordering(const std::vector<const Row*>& siblings)
        : siblings(siblings)
    {
        for (std::size_t index = 0; index < siblings.size(); ++index) {
            waiting.emplace(order_of(*siblings[index]), index);
            ids.push_back(num(*siblings[index], "cid"));
        }
    }

    void walk_chain()
    {
        std::int64_t last = 0;
        // Ids 5, 9 and 7 with the orders 0, 5 and 9 are placed as 5, 9, 7. If 7 claims 5 as well,
        // the chain ends after 9 and 7 keeps waiting.
        for (auto next = waiting.lower_bound(0); next != waiting.end() && next->first == last;
             next = waiting.lower_bound(last)) {
            last = ids[next->second];
            place(waiting.extract(next).mapped(), placed.end());
        }
    }

    // Those whose predecessor is missing or was claimed by another, and all that follow them.
    void attach_loose_ends()
    {
        std::set<std::int64_t> unplaced;
        for (std::size_t index : waiting | std::views::values)
            unplaced.insert(ids[index]);
        std::set<std::size_t> ready;
        // Moves entries over in one step: an index waits only once, so the insertion succeeds and
        // its result has the entry erased.
        std::erase_if(waiting, [&](const auto& entry) {
            return !unplaced.contains(entry.first) && ready.insert(entry.second).second;
        });
        while (!ready.empty()) {
            const std::size_t index = ready.extract(ready.begin()).value();
            auto predecessor = places.find(order_of(*siblings[index]));
            // A 7 that claims 5 when 9 already follows it comes directly after 5, which gives 5,
            // 7, 9. Without a known predecessor, as for a second channel of order 0, the place is
            // the end.
            place(index, predecessor == places.end() ? placed.end() : std::next(predecessor->second));
            while (auto follower = waiting.extract(ids[index]))
                ready.insert(follower.mapped());
        }
    }

    void append_loops()
    {
        std::set<std::tuple<std::int64_t, std::string, std::size_t>> sorted;
        // What still waits are channels that follow each other in a circle, and any that hang on
        // them. Their links give no start, so order, name and index decide.
        for (const auto& [order, index] : waiting)
            sorted.emplace(order, lower(arg(*siblings[index], "channel_name")), index);
        for (const auto& [order, name, index] : sorted)
            place(index, placed.end());
    }

    std::list<const Row*> placed;

private:
    void place(std::size_t index, std::list<const Row*>::iterator before)
    {
        // List iterators stay valid through later insertions, so a channel can still be put after
        // one placed long before.
        places.emplace(ids[index], placed.insert(before, siblings[index]));
    }

    const std::vector<const Row*>& siblings;
    std::vector<std::int64_t> ids;
    std::multimap<std::int64_t, std::size_t> waiting; // by the id that they follow
    std::map<std::int64_t, std::list<const Row*>::iterator> places;
};

// The siblings of `moving` that followed `from` now follow `to`.
void hand_over_followers(Table& channels, std::int64_t moving, std::int64_t parent, std::int64_t from, std::int64_t to)
{
    // Without the test of the parent, a change at order 0 would hit the first channel of every
    // parent.
    for (Row& channel : channels)
        if (order_of(channel) == from && parent_of(channel) == parent && channels.id_of(channel) != moving)
            channel["channel_order"] = std::to_string(to);
}

} // namespace

std::int64_t parent_of(const Row& channel)
{
    return num(channel, channel.contains("pid") ? "pid" : "cpid");
}

std::vector<const Row*> order_channels(const std::vector<const Row*>& siblings)
{
    if (siblings.size() < 2)
        return siblings;
    Ordering ordering(siblings);
    ordering.walk_chain();
    ordering.attach_loose_ends();
    ordering.append_loops();
    return {ordering.placed.begin(), ordering.placed.end()};
}

void link_channel(Table& channels, std::int64_t id, std::int64_t order, std::int64_t parent)
{
    // With 9 following 5, linking 7 after 5 makes 9 follow 7 and 7 follow 5.
    hand_over_followers(channels, id, parent, order, id);
    // Both names get the parent, as parent_of reads "pid" first and falls back to "cpid".
    if (Row* channel = channels.find(id)) {
        (*channel)["channel_order"] = std::to_string(order);
        (*channel)["pid"] = (*channel)["cpid"] = std::to_string(parent);
    }
}

void unlink_channel(Table& channels, std::int64_t id)
{
    // Needs the row, so it has to run before the channel is erased.
    if (const Row* channel = channels.find(id))
        hand_over_followers(channels, id, parent_of(*channel), id, order_of(*channel));
}

void keep_one_default(Table& channels, std::int64_t newest)
{
    if (arg(channels[newest], "channel_flag_default") != "1")
        return;
    for (Row& row : channels)
        if (channels.id_of(row) != newest && row.contains("channel_flag_default"))
            row["channel_flag_default"] = "0";
}

std::set<std::int64_t> channel_family(const Table& channels, std::int64_t id)
{
    // Most have no sub-channels, and one line may delete hundreds.
    if (std::ranges::none_of(channels, [&](const Row& channel) { return parent_of(channel) == id; }))
        return {id};
    std::multimap<std::int64_t, std::int64_t> children;
    for (const Row& channel : channels)
        children.emplace(parent_of(channel), channels.id_of(channel));
    std::set<std::int64_t> family;
    for (std::vector open{id}; !open.empty();) {
        const std::int64_t member = open.back();
        open.pop_back();
        family.insert(member);
        // Taking the children out of the map ends the walk even where parents form a loop.
        while (auto child = children.extract(member))
            open.push_back(child.mapped());
    }
    return family;
}

} // namespace orvane_yorn::tree
