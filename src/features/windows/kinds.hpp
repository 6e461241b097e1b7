#pragma once
#include "desktop/desktop.hpp"

namespace orvane_yorn::features::windows {

// At most one window of a kind is open.
struct WindowSpec {
    std::string_view label;
    std::string_view background;
    std::string_view title_key;
    desktop::Size size;
    desktop::Size least_size;
};

std::span<const WindowSpec> all_kinds();
// Null for a label that is no kind's, such as "main".
const WindowSpec* find_kind(std::string_view label);

} // namespace orvane_yorn::features::windows
