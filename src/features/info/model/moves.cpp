/*
 * Works out how a selection of channels moves within the tree, and applies a new order to the
 * table. plan_move_channels answers a chain in which a channel follows the one moved before it, so
 * the moves have to be carried out in the order given. apply_channel_move_order changes the table
 * for one channel, which keeps its parent.
 */
#include "features/info/model/moves.hpp"

#include "features/info/model/values.hpp"
#include "session/node_ids.hpp"
#include "tree/order.hpp"

#include <algorithm>

namespace orvane_yorn::features::info::model {
namespace {

// Ends also where a server has made the parents a circle.
std::set<std::int64_t> ancestors_of(const tree::Table& channels, std::int64_t id)
{
    std::set<std::int64_t> ancestors;
    do
        id = tree::parent_of(channels[id]);
    while (id != 0 && ancestors.insert(id).second);
    return ancestors;
}

std::vector<std::int64_t> movable(const tree::Table& channels, const std::vector<std::string>& nodes,
                                  std::int64_t target)
{
    std::vector<std::int64_t> ids;
    std::set<std::int64_t> selected;
    for (const std::string& node : nodes)
        if (const auto id = session::tree_channel(node); id && id != target && selected.insert(*id).second)
            ids.push_back(*id);
    const std::set<std::int64_t> above_target = ancestors_of(channels, target);
    std::erase_if(ids, [&](std::int64_t id) {
        // In a circle of parents a channel is its own ancestor; without the first test it would be
        // left out on its own account.
        auto carries_it = [&](std::int64_t ancestor) { return ancestor != id && selected.contains(ancestor); };
        return above_target.contains(id) || std::ranges::any_of(ancestors_of(channels, id), carries_it);
    });
    return ids;
}

} // namespace

Result<std::vector<Move>> plan_move_channels(const tree::Table& channels, const std::vector<std::string>& nodes,
                                             std::string_view target_node, std::string_view mode)
{
    const std::optional<std::int64_t> target = session::tree_channel(target_node);
    if (!target)
        return fail("error.invalid", {{"detail", "Ungültiger Ziel-Channel"}});
    const Row* row = channels.find(*target);
    if (!row)
        return fail("error.targetChannelMissing");
    const std::int64_t parent = mode == "before" || mode == "after" ? tree::parent_of(*row) : *target;
    std::int64_t order = mode == "before" ? num(*row, "channel_order") : mode == "after" ? *target : 0;
    std::vector<Move> plan;
    // Moving 3 and 7 before 5, which follows 3, starts with order 3. Channel 3 keeps the sibling
    // it follows now, and 7 then comes after 3.
    for (std::int64_t id : movable(channels, nodes, *target)) {
        // One that stands right above the target already can't follow itself: it stays.
        plan.push_back({id, parent, order == id ? num(channels[id], "channel_order") : order});
        order = id;
    }
    return plan;
}

void apply_channel_move_order(tree::Table& channels, std::int64_t id, std::int64_t order)
{
    const Row* row = channels.find(id);
    if (!row || order == id || order == num(*row, "channel_order"))
        return;
    // Taken out of its old place first, so that link_channel meets the siblings without it.
    tree::unlink_channel(channels, id);
    tree::link_channel(channels, id, order, tree::parent_of(*row));
}

} // namespace orvane_yorn::features::info::model
