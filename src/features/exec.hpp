#pragma once
#include "features/feature.hpp"

namespace orvane_yorn {

// Sends the command to the call's server; answers null or what went wrong. Success writes the line into the tab's log.
Task<Reply> exec(Ctx ctx, link::Command command, std::string log_line = {});

} // namespace orvane_yorn
