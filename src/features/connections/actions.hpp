#pragma once
#include "features/feature.hpp"

// What the user does on a server. None of these changes the tree: the server's notification does.
namespace orvane_yorn::features::connections {

// As much as a server takes for the reason of a kick or a goodbye.
inline constexpr std::size_t longest_reason = 255;

// The one command that a page call comes to, or why there is none.
using Plan = Result<link::Command>;
using Planner = Plan (*)(const Tab&, const json& payload);

// Sends that command and answers null or what went wrong.
Task<Reply> carry_out(Ctx ctx, json payload, Planner plan);

template <Planner plan> Task<Reply> action(Ctx ctx, json payload)
{
    return carry_out(std::move(ctx), std::move(payload), plan);
}

Plan move_client(const Tab& tab, const json& payload);
Plan kick_client(const Tab& tab, const json& payload);
Plan poke(const Tab& tab, const json& payload);
Plan set_own_nickname(const Tab& tab, const json& payload);
Plan delete_channel(const Tab& tab, const json& payload);

extern const Commands action_commands;

} // namespace orvane_yorn::features::connections
