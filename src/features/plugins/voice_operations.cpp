#include "base/text.hpp"
#include "features/audio/audio.hpp"
#include "features/plugins/connections.hpp"
#include "features/plugins/files.hpp"
#include "features/plugins/watch.hpp"
#include "session/audio.hpp"
#include "voice/engine.hpp"
#include "voice/wav.hpp"

#include <cmath>

namespace orvane_yorn::features::plugins {
namespace {

using voice::StreamKey;

voice::Engine& engine(const Caller& caller)
{
    return audio::engine(*caller.app);
}

spatial::Scene& scene(const Caller& caller)
{
    return caller.app->part<Hosts>().scene;
}

// 0 when it isn't one.
std::uint16_t named_client(const json& arguments)
{
    const std::int64_t id = client_id(arguments, "clientId").value_or(0);
    return id < 1 || id > UINT16_MAX ? 0 : std::uint16_t(id);
}

std::expected<StreamKey, Refusal> client_on(const json& arguments, const std::expected<TabRef, Refusal>& tab)
{
    const std::uint16_t id = named_client(arguments);
    if (id == 0)
        return refuse("Ungültige Client-ID");
    const TabRef named = TRY(tab);
    return StreamKey{id, named ? named->id : ""};
}

// On the named tab, else on the active one.
std::expected<StreamKey, Refusal> heard_client(const Caller& caller, const json& arguments)
{
    return client_on(arguments, named_tab(*caller.app, arguments));
}

// On the named tab, else on the one that carries the user's voice; its connection is "" without one.
std::expected<StreamKey, Refusal> placed_client(const Caller& caller, const json& arguments)
{
    return client_on(arguments, names_tab(arguments) ? named_tab(*caller.app, arguments) : voice_tab(*caller.app));
}

Outcome set_volume(const Caller& caller, const json& arguments)
{
    constexpr double loudest = 100;
    const json& given = member(arguments, "volume");
    const double volume = given.is_number() ? given.get<double>() : NAN;
    if (named_client(arguments) && !std::isfinite(volume))
        return refuse("Ungültige Lautstärke");
    const StreamKey client = TRY(heard_client(caller, arguments));
    engine(caller).set_plugin_audio(caller.host->id, client, std::clamp(volume, 0., loudest), {});
    return nullptr;
}

Outcome set_muted(const Caller& caller, const json& arguments)
{
    const StreamKey client = TRY(heard_client(caller, arguments));
    engine(caller).set_plugin_audio(caller.host->id, client, {}, boolean(arguments, "muted"));
    return nullptr;
}

Outcome show_scene(const Caller& caller)
{
    apply_scene(*caller.app);
    publish_scene(*caller.app);
    return nullptr;
}

Outcome enable_scene(const Caller& caller, const json& arguments)
{
    if (boolean(arguments, "enabled"))
        scene(caller).hold(caller.host->id);
    else
        scene(caller).let_go(caller.host->id);
    return show_scene(caller);
}

Outcome place_listener(const Caller& caller, const json& arguments)
{
    scene(caller).set_listener(caller.host->id, spatial::Listener::from_json(member(arguments, "pose")));
    return show_scene(caller);
}

Outcome place_client(const Caller& caller, const json& arguments)
{
    const StreamKey client = TRY(placed_client(caller, arguments));
    const TabRef tab = caller.app->directory.find(client.connection_id);
    if (!tab)
        return refuse("Nicht mit einem Server verbunden");
    tab->part<Placing>().scene = &scene(caller);
    scene(caller).set_pose(caller.host->id, client, spatial::Pose::from_json(member(arguments, "pose")));
    return show_scene(caller);
}

Outcome clear_client(const Caller& caller, const json& arguments)
{
    const StreamKey client = TRY(placed_client(caller, arguments));
    scene(caller).clear_pose(client);
    apply_scene(*caller.app);
    return nullptr;
}

Outcome reset_scene(const Caller& caller)
{
    scene(caller).reset(caller.host->id);
    return show_scene(caller);
}

Outcome clear_whisper(const Caller& caller)
{
    session::end_whisper(caller.app->directory, whisperer(*caller.host));
    return nullptr;
}

// The user is told the plugin's name, and can end it. The plugin can't open the microphone.
Outcome aim_whisper(const Caller& caller, const json& arguments)
{
    const std::vector<std::uint64_t> ids = id_list(arguments, "clientIds", 1, UINT16_MAX);
    if (const json& given = member(arguments, "clientIds"); ids.empty() && given.is_array() && !given.empty())
        return refuse("Ungültige Client-IDs"); // else what was meant for a few would go to the whole channel
    if (ids.empty())
        return clear_whisper(caller);
    const auto& [app, host] = caller;
    const std::string asker = whisperer(*host);
    if (const session::Wish* wish = session::newest_whisper(app->directory);
        wish && wish->is_shown() && wish->asker != asker)
        return refuse(wish->is_users_own ? "Der Nutzer flüstert gerade selbst"
                                         : "Ein anderes Plugin lässt den Nutzer gerade flüstern");
    const TabRef tab = voice_tab(*app);
    if (!tab) // nobody is there who could be meant, and plugins start before the first connection
        return nullptr;
    session::Wish wish{.asker = asker, .tab = tab, .record = {{"label", host->manifest.name}}, .is_users_own = false};
    for (const std::int64_t id : ids)
        session::add_client(wish, id);
    session::begin_whisper(app->directory, std::move(wish));
    return nullptr;
}

// The first of these that is there.
Task<std::expected<voice::dsp::Samples, Refusal>> load(App* app, std::vector<fs::path> candidates, std::string missing)
{
    return on(app->pool, [candidates, missing]() -> std::expected<voice::dsp::Samples, Refusal> {
        const auto found = std::ranges::find_if(candidates, store::is_file);
        if (found == candidates.end())
            return refuse(missing);
        Result<voice::dsp::Samples> samples = voice::dsp::load_wav(*found);
        if (!samples)
            return refuse(samples.error());
        return std::move(*samples);
    });
}

// The name as it is, else with ".wav".
Task<Outcome> play_sound(Caller caller, json arguments)
{
    const std::string given = text(arguments, "file");
    std::vector<fs::path> candidates;
    for (const char* ending : {"", ".wav"})
        if (auto path = absolute(*caller.host, trimmed(given) + ending);
            path && !trim(given).empty() && may_read(*caller.host, *path))
            candidates.push_back(*path);
    voice::dsp::Samples samples = CO_TRY(co_await load(caller.app, candidates, "Sound not found: " + given));
    if (!caller.host->torn_down)
        engine(caller).play_local_sound(std::move(samples), 100);
    co_return nullptr;
}

Task<Outcome> transmit_sound(Caller caller, json arguments)
{
    const fs::path path = CO_TRY(absolute(*caller.host, text(arguments, "filePath")));
    if (!may_read(*caller.host, path))
        co_return no_access(path);
    const std::string missing = "Datei fehlt: " + valid_utf8(path.string());
    voice::dsp::Samples samples = CO_TRY(co_await load(caller.app, {path}, missing));
    const json& volume = member(arguments, "volume");
    if (caller.host->torn_down)
        co_return ok();
    const double factor = std::clamp(volume.is_number() ? volume.get<double>() : 1., 0., 1.);
    if (!engine(caller).play_transmit_sound(std::move(samples), factor, boolean(arguments, "hearLocal", true),
                                            boolean(arguments, "muteMic")))
        co_return refuse("Kein Mikrofon ist offen");
    caller.app->part<Hosts>().transmitting = caller.host->id;
    co_return ok();
}

Outcome stop_transmit_sound(const Caller& caller)
{
    engine(caller).stop_transmit_sound();
    return ok();
}

} // namespace

const Operations voice_operations = {
    {"voice.setClientVolume", set_volume},
    {"voice.setClientMuted", set_muted},
    {"voice.setSpatialEnabled", enable_scene},
    {"voice.setListenerPose", place_listener},
    {"voice.setClientPose", place_client},
    {"voice.clearClientPose", clear_client},
    {"voice.resetSpatial", reset_scene},
    {"voice.setWhisperTargets", aim_whisper},
    {"voice.clearWhisper", clear_whisper},
    {"voice.playSound", play_sound},
    {"voice.stopSound", [] {}},
    {"voice.playTransmitSound", transmit_sound},
    {"voice.stopTransmitSound", stop_transmit_sound},
};

} // namespace orvane_yorn::features::plugins
