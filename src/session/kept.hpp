#pragma once
#include "session/tab.hpp"

namespace orvane_yorn::session {

// What features keep for the tab, in bytes. Each says how to weigh it when the tab enters its server.
struct Kept {
    std::map<std::string_view, std::size_t (*)(Tab&)> by_feature;
    std::size_t unweighed_bytes = 0;
};

// Before each row that the tab takes in: false once it keeps more for its server than any real one needs.
bool has_room(Tab& tab, const Row& row);

} // namespace orvane_yorn::session
