#pragma once
#include "base/number.hpp"

// The ids in the names of the page's tree nodes, read strictly.
namespace orvane_yorn::session {

// "ch-7"
inline std::optional<std::int64_t> tree_channel(std::string_view node)
{
    return node.starts_with("ch-") ? parse_integer(node.substr(3)) : std::nullopt;
}

// "u-7"
inline std::optional<std::int64_t> tree_client(std::string_view node)
{
    return node.starts_with("u-") ? parse_integer(node.substr(2)) : std::nullopt;
}

} // namespace orvane_yorn::session
