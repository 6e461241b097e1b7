#pragma once
#include "features/audio/audio.hpp"

// The tables of this feature's commands beside its own, and what its files need of each other.
namespace orvane_yorn::features::audio {

extern const Commands key_commands, recording_commands;
voice::Engine& engine(const Ctx& ctx);
// The talk key, whispers, and what becomes of both when the page that heard a key go down can't hear it go up.
void keep_keys(App& app, const desktop::WindowEvent& event);

} // namespace orvane_yorn::features::audio
