#pragma once
#include "features/feature.hpp"

// Received pokes, and the window that shows them above all others.
namespace orvane_yorn::features::windows {

inline constexpr char poke_label[] = "poke-received";

Reply open_poke(const Ctx& ctx, const json& payload);
Reply prewarm_poke(const Ctx& ctx, const json& payload);
Reply get_pokes(const Ctx& ctx, const json& payload);
Reply clear_pokes(const Ctx& ctx, const json& payload);
Reply flash_frame(const Ctx& ctx, const json& payload);

// Empties the list. The window only hides, so that the next poke shows at once.
void dismiss_poke(App& app);

} // namespace orvane_yorn::features::windows
