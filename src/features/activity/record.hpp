#pragma once
#include "base/json.hpp"

#include <optional>

namespace orvane_yorn::features::activity {

struct Activity {
    std::string kind; // "game" or "music"
    std::string name; // the game's, or the player's
    std::string detail; // "Artist - Song"

    bool operator==(const Activity&) const = default;
};

// What others see of it: the client's "client_meta_data", as {"orvAct":{"d":…,"k":…,"n":…}}. "" for none.
std::string encode(const std::optional<Activity>& activity);
// The same for the page; null when the text, which others have written, tells of no activity.
json decode(std::string_view meta_data);

} // namespace orvane_yorn::features::activity
