#pragma once
#include "base/result.hpp"
#include "tree/table.hpp"

namespace orvane_yorn::features::info::model {

struct Move {
    std::int64_t channel, parent;
    std::int64_t order; // the sibling that it comes to follow; 0 for none
};

// The selection arrives as one block "before" or "after" the target, or else at the top of it. A channel that is
// carried along by another, or that would land within itself, is left out.
Result<std::vector<Move>> plan_move_channels(const tree::Table& channels, const std::vector<std::string>& nodes,
                                             std::string_view target_node, std::string_view mode);

// Gives the channel another place among its siblings.
void apply_channel_move_order(tree::Table& channels, std::int64_t id, std::int64_t order);

} // namespace orvane_yorn::features::info::model
