#pragma once
#include <glib.h>
#include <string>
#include <vector>

namespace orvane_yorn::features::permissions {

// By which names are sorted: signs, then digits one by one, then letters whatever their case.
using NameOrder = std::pair<std::vector<std::pair<int, gunichar>>, std::string>;

inline NameOrder order_of(const std::string& name)
{
    NameOrder order{{}, name};
    for (const char* at = name.c_str(); *at != 0; at = g_utf8_next_char(at)) {
        const gunichar letter = g_utf8_get_char(at);
        const int kind = g_unichar_isalnum(letter) ? 2 : 0;
        order.first.emplace_back(letter >= '0' && letter <= '9' ? 1 : kind, g_unichar_tolower(letter));
    }
    return order;
}

} // namespace orvane_yorn::features::permissions
