#pragma once
#include "base/row.hpp"

namespace orvane_yorn {

// Servers differ in what they call a property: the value of the first name that the row has.
template <typename... Others>
const std::string& either(const Row& row [[clang::lifetimebound]], std::string_view property, Others... others)
{
    if constexpr (sizeof...(others) > 0)
        if (!row.contains(property))
            return either(row, others...);
    return arg(row, property);
}

} // namespace orvane_yorn
