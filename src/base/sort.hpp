#pragma once
#include <algorithm>
#include <functional>
#include <vector>

namespace orvane_yorn {

// Items with equal keys keep their order, and each key is worked out once. (The compiler refuses the standard
// library's stable_sort, which uses a deprecated function.)
template <typename Item, typename KeyOf> void sort_by(std::vector<Item>& items, KeyOf key_of)
{
    std::vector<std::pair<std::decay_t<std::invoke_result_t<KeyOf, const Item&>>, std::size_t>> order;
    for (const Item& item : items)
        order.emplace_back(std::invoke(key_of, item), order.size());
    std::ranges::sort(order);
    std::vector<Item> sorted;
    for (const auto& [key, place] : order)
        sorted.push_back(std::move(items[place]));
    items = std::move(sorted);
}

} // namespace orvane_yorn
