#pragma once
#include "runtime/task.hpp"

namespace orvane_yorn::platform {

// True as soon as the machine has another address or one less, false when neither happens in that time.
Task<bool> network_change(Loop::Time longest);
// Whether the machine knows a way to anywhere but itself and its neighbours.
bool has_way_out();

} // namespace orvane_yorn::platform
