#pragma once

namespace orvane_yorn::voice {

// Asks the system to run this thread before others: under load, sound would break up. May take a moment.
void ask_for_priority();

} // namespace orvane_yorn::voice
