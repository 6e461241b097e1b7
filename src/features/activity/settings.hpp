#pragma once
#include "base/json.hpp"
#include "store/store.hpp"

namespace orvane_yorn::features::activity {

struct ActivityPrefs {
    json to_json() const;
    bool operator==(const ActivityPrefs&) const = default;

    bool share = true;
    bool games = true;
    bool music = true;
};

// From the settings document as it was at the start; what can't be read shares nothing.
ActivityPrefs read_prefs(const store::Store& store);

} // namespace orvane_yorn::features::activity
