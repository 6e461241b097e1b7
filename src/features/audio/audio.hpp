#pragma once
#include "features/feature.hpp"
#include "voice/sound_system.hpp"

namespace orvane_yorn::voice {
class Engine;
class Feed;
class Voice;
} // namespace orvane_yorn::voice

// The "voice:" commands.
namespace orvane_yorn::features::audio {

extern const Feature feature;

// Makes the program's engine, on these devices.
std::shared_ptr<voice::Voice> start_engine(App& app, voice::SoundSystems systems);
voice::Engine& engine(App& app);

// For other sound than voices that comes through a connection. The answer makes a feed, on any thread; it is heard as
// long as it is held.
using OpenFeed = std::function<std::shared_ptr<voice::Feed>(const std::string& connection_id)>;
OpenFeed feeds_of(App& app);

// For a feature that places the voices itself at times. It is asked first, with the page's request or, when the page
// only reads, without one; it answers nothing to leave the call to the engine.
using SpatialKeeper = std::function<std::optional<json>(const json* request)>;
void set_spatial_keeper(App& app, SpatialKeeper keeper);

// Whether one is running, or waits to be saved.
bool has_recording(App& app);
// For an end that nobody could be asked about, as at logout: saves them where the page would have suggested.
Task<> rescue_recordings(App* app);
// Writes the recording that "voice:stop-recording" kept under that token. It is kept on when that fails.
Task<Result<>> save_recording(App* app, std::string token, std::string path);

} // namespace orvane_yorn::features::audio
