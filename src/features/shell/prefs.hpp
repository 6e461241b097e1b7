#pragma once
#include "features/feature.hpp"

// Two small documents of the user's choices.
namespace orvane_yorn::features::shell {

bool starts_hidden(const App& app);
extern const Commands preference_commands;

} // namespace orvane_yorn::features::shell
