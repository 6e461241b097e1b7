#pragma once
#include "standin/world.hpp"

namespace orvane_yorn::standin {

// Fills the server's records as if it had been running for a year: former visitors, bans, complaints, keys, letters
// for newcomers and a log.
void write_past(World& world);

} // namespace orvane_yorn::standin
