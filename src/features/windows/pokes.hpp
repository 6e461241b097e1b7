#pragma once
#include "features/feature.hpp"

// Received pokes, and the window that shows them above all others.
namespace orvane_yorn::features::windows {

inline constexpr char poke_label[] = "poke-received";

extern const Commands poke_commands;

// Empties the list. The window only hides, so that the next poke shows at once.
void dismiss_poke(App& app);

} // namespace orvane_yorn::features::windows
