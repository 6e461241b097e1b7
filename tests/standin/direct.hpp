#pragma once
#include "link/connection.hpp"
#include "standin/world.hpp"

namespace orvane_yorn::standin {

// Connections that reach the world without a network, whatever their address: what it says arrives when the loop
// turns. The world has to outlive them.
link::Dial dial_directly(World& world);

} // namespace orvane_yorn::standin
