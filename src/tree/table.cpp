/*
 * Keeps the rows in a list and, beside it, a map from id to place in that list, which stays valid
 * while other rows come and go. Whatever adds or removes a row has to change both.
 */
#include "tree/table.hpp"

namespace orvane_yorn::tree {

Table::Table(std::string_view id_property, const Rows& first_rows)
    : id_property(id_property)
{
    // Here the first of several rows with one id wins, whereas put would keep the last.
    for (const Row& row : first_rows)
        if (!find(id_of(row)))
            put(row);
}

Row* Table::find(std::int64_t id)
{
    auto place = places.find(id);
    return place == places.end() ? nullptr : &*place->second;
}

const Row* Table::find(std::int64_t id) const
{
    return const_cast<Table*>(this)->find(id);
}

const Row& Table::operator[](std::int64_t id) const
{
    static const Row none;
    const Row* row = find(id);
    return row ? *row : none;
}

void Table::put(Row row)
{
    const std::int64_t id = id_of(row);
    if (id <= 0)
        return;
    const auto [place, is_new] = places.try_emplace(id);
    if (!is_new)
        rows.erase(place->second);
    place->second = rows.insert(rows.end(), std::move(row));
}

void Table::merge(const Row& row)
{
    Row* known = find(id_of(row));
    if (!known)
        return put(row);
    // Properties that the new row lacks stay, and so does the place in the order.
    for (const auto& [property, value] : row)
        (*known)[property] = value;
}

void Table::erase(std::int64_t id)
{
    constexpr std::size_t most_remembered = 1 << 16; // as many numbers as clients can have
    if (auto place = places.extract(id))
        rows.erase(place.mapped());
    // At 65536 ids, all are forgotten at once.
    if (left.size() >= most_remembered)
        left.clear();
    left.insert(id);
}

void Table::clear()
{
    places.clear();
    rows.clear();
    left.clear();
}

} // namespace orvane_yorn::tree
