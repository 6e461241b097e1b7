#pragma once
#include "link/connection.hpp"
#include "link/times.hpp"
#include "resolve/resolve.hpp"

namespace orvane_yorn::link {

// Makes real connections, over UDP.
Dial over_udp(resolve::Lookups lookups = {}, Limits limits = {});

} // namespace orvane_yorn::link
