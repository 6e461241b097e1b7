#pragma once
#include "base/row.hpp"

#include <list>

namespace orvane_yorn::tree {

// A server's channels, clients or groups in the order of their arrival, found by the id in one property. No two rows
// share an id, and rows without an id above 0 are not taken. A row may be changed in place, except for that id.
class Table {
public:
    explicit Table(std::string_view id_property, const Rows& first_rows = {});
    Table(Table&&) = default;
    Table& operator=(Table&&) = default;

    // Null when there is none.
    Row* find(std::int64_t id) [[clang::lifetimebound]];
    const Row* find(std::int64_t id) const [[clang::lifetimebound]];
    // An empty row when there is none.
    const Row& operator[](std::int64_t id) const [[clang::lifetimebound]];
    std::int64_t id_of(const Row& row) const { return num(row, id_property); }

    // In place of the row with the same id, and last in the order.
    void put(Row row);
    // Writes the properties into the row with the same id, or adds the row.
    void merge(const Row& row);
    void erase(std::int64_t id);
    void erase_if(const auto& is_gone)
    {
        for (auto row = rows.begin(); row != rows.end();)
            if (const Row& current = *row++; is_gone(current))
                erase(id_of(current));
    }
    void clear();

    // Whether it was erased, also if it had never come: a list that is still under way may name it.
    bool has_left(std::int64_t id) const { return left.contains(id) && !places.contains(id); }

    std::size_t size() const { return rows.size(); }
    bool empty() const { return rows.empty(); }
    auto begin() { return rows.begin(); }
    auto end() { return rows.end(); }
    auto begin() const { return rows.begin(); }
    auto end() const { return rows.end(); }

private:
    std::string id_property;
    std::list<Row> rows;
    std::map<std::int64_t, std::list<Row>::iterator> places;
    std::set<std::int64_t> left;
};

} // namespace orvane_yorn::tree
