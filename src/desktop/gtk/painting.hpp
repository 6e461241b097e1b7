#pragma once

namespace orvane_yorn::desktop {

// First of all, while no other thread reads the environment.
void choose_painting();

} // namespace orvane_yorn::desktop
