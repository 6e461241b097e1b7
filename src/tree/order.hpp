#pragma once
#include "tree/table.hpp"

#include <set>

// A server sends no positions: each channel names its parent and, in "channel_order", the sibling that it follows.
namespace orvane_yorn::tree {

// "pid" when the row has it at all, else "cpid".
std::int64_t parent_of(const Row& channel);

// Siblings in display order, each of them once, however broken their chain is.
std::vector<const Row*> order_channels(const std::vector<const Row*>& siblings);

// Puts the channel under `parent`, right after the sibling `order` (0: first).
void link_channel(Table& channels, std::int64_t id, std::int64_t order, std::int64_t parent);
// Closes the gap that the channel leaves among its siblings. Its own row stays as it is.
void unlink_channel(Table& channels, std::int64_t id);

// A server has one default channel, and says nothing of the last one when there is another.
void keep_one_default(Table& channels, std::int64_t newest);

// The channel and all below it.
std::set<std::int64_t> channel_family(const Table& channels, std::int64_t id);

} // namespace orvane_yorn::tree
