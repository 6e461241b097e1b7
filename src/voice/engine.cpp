/*
 * Joins the microphone's path, the mixer, the devices and the stored preferences, and tells the
 * page what changes. State is kept here on the core; update_threads() hands it on to the
 * transmitter, the mixer and the devices, and has to run after a change and before the page hears
 * of it. Incoming frames go straight to the mixer, and only news about a stream is posted to the
 * core. While there is something to watch, a timer that renews itself finds out who has stopped
 * talking and collects the recording.
 */
#include "voice/engine.hpp"

#include "base/number.hpp"
#include "base/payload.hpp"

namespace orvane_yorn::voice {
namespace {

const std::string prefs_document = "audio-device-prefs.json";
const std::string spatial_document = "spatial-3d.json";

// Keeps a huge or infinite factor finite once it is a float.
constexpr double far_beyond_clipping = 1e6;

// Not-a-number counts as 0.
float factor_up_to(double most, double factor)
{
    // Negative factors give 0 as well, and an infinite one gives `most`.
    return factor > 0 ? float(std::min(factor, most)) : 0;
}

} // namespace

Engine::Engine(store::Store& store, Outbox& outbox, const i18n::Texts& texts, SoundSystems systems)
    : store(store)
    , outbox(outbox)
    , texts(texts)
    , controls{read_prefs(store.read_text(prefs_document).value_or(std::nullopt).value_or(""))}
    , room(store.read(spatial_document))
    , transmitter(mixer.echo_reference,
                  {.on_talk = [this](TalkEvent event) { core.post([this, event] { on_own_talk(event); }); },
                   .on_level =
                       [this](float level) {
                           core.post([this, level] {
                               // Asked again on the core, since the test may have ended while the
                               // level was on its way.
                               if (controls.level_test)
                                   this->outbox.emit("voice:on-mic-level", {{"level", level}});
                           });
                       }})
{
    store.keep_unless_understood(prefs_document, to_json(prefs()));
    store.keep_unless_understood(spatial_document, room.document());
    capture.emplace(transmitter);
    auto on_stand_in = [this](Direction direction, const std::string& chosen, const std::string& used) {
        const char* key = used.empty()      ? "event.deviceBack"
            : direction == Direction::Input ? "event.microphoneReplaced"
                                            : "event.speakersReplaced";
        const std::string message = this->texts.t(key, {{"chosen", chosen}, {"used", used}});
        this->outbox.emit("voice:on-notice", {{"level", used.empty() ? "info" : "warn"}, {"message", message}});
    };
    // Devices keeps references to the preferences and the capture, so later changes reach it
    // without being passed on, and the capture has to exist before it.
    devices.emplace(std::move(systems), prefs(), mixer, *capture,
                    Devices::Events{[this] { on_devices_changed(); }, on_stand_in,
                                    [this] { this->outbox.emit("voice:on-devices-changed"); }});
    // Uses both `capture` and `devices`, so it cannot come earlier.
    update_threads();
    devices->reopen();
}

void Engine::shut_down()
{
    home.reset();
    next_watch = nullptr;
    // An open input stream calls into the capture, so the devices must be gone before it.
    devices.reset();
    capture.reset();
}

// After every change, and before anybody is told of it.
void Engine::update_threads()
{
    // While the microphone is being tested, the user talks to themself.
    controls.audience = controls.level_test ? std::nullopt : view.audience;
    controls.whisper_held = view.whisper.opens_microphone;
    // The second term is whether the voice may pass as far as push-to-talk goes: the key is held,
    // or the mode is off.
    const Terms now{controls.audience, controls.ptt_held || !prefs().push_to_talk, controls.whisper_held};
    if (std::exchange(terms, now) != now)
        controls.since_position = capture->position();
    transmitter.control(controls);
    mixer.adjust([this](MixSettings& mix) {
        // Both are percentages: a volume of 50 with a boost of 200 gives a factor of 1.
        mix.volume = float(prefs().master_volume) / 100 * float(prefs().playback_boost) / 100;
        mix.deafened_connections = view.deafened_connections;
        mix.own_clients = view.own_clients;
        mix.is_connected = view.any_connected;
        // Without an open microphone there is no signal to take an echo out of.
        mix.feeds_echo_reference = prefs().echo_cancellation && devices->is_input_open();
        mix.recording = controls.recording;
    });
    // When this opens or closes the microphone, the devices report back through
    // on_devices_changed(), which comes here again. That ends because an unchanged wish does
    // nothing.
    devices->want_input(view.any_connected || controls.level_test || controls.recording);
}

void Engine::on_devices_changed()
{
    // Else it would be sent when the microphone opens next, maybe hours later.
    if (!devices->is_input_open())
        controls.sound = nullptr;
    update_threads();
    // The devices also report when nothing is new, as after each repeated failure, so the old
    // error is compared with the new one before the page is told.
    if (std::exchange(audio_error, devices->error()) != devices->error())
        emit_state();
    // Both sides are compared apart from the newest error above, which hides the older one when
    // both have failed.
    if (microphone_error == devices->error(Direction::Input) && speaker_error == devices->error(Direction::Output))
        return;
    microphone_error = devices->error(Direction::Input);
    speaker_error = devices->error(Direction::Output);
    outbox.emit("voice:on-device-faults-changed", device_faults());
    tell_hardware({.microphone = !microphone_error, .speakers = !speaker_error});
}

json Engine::device_faults() const
{
    return {{"input", said(microphone_error)}, {"output", said(speaker_error)}};
}

void Engine::say_faults_anew()
{
    emit_state();
    outbox.emit("voice:on-device-faults-changed", device_faults());
}

json Engine::state() const
{
    const json stored = to_json(prefs());
    json state = {{"muted", view.muted},
                  {"deafened", view.deafened},
                  {"micElsewhereActive", view.mic_elsewhere},
                  {"talking", talk.talking},
                  {"pttHeld", controls.ptt_held},
                  {"whisperTarget", view.whisper.target},
                  {"whisperHeld", view.whisper.is_held},
                  {"audioError", said(audio_error)},
                  {"nativeVoice", true}}; // else the page would open the microphone itself
    // Taken from the stored form, so the page sees the same names as the document. `stored` is
    // const, so a key listed here has to be one that to_json() writes.
    for (const char* key : {"inputDeviceId", "outputDeviceId", "voiceActivation", "pushToTalk", "activationThreshold"})
        state[key] = stored[key];
    return state;
}

void Engine::emit_state()
{
    outbox.emit("voice:on-state-changed", state());
}

void Engine::set_audio_view(AudioView next)
{
    auto flags = [](const AudioView& it) { return std::tuple(it.muted, it.deafened, it.mic_elsewhere, it.whisper); };
    // Compared before `next` is moved from. Only these parts show in state(); a change of the
    // audience or the connections reaches the threads without an event.
    const bool changed = flags(view) != flags(next);
    view = std::move(next);
    update_threads();
    if (changed)
        emit_state();
}

// Preferences and devices

void Engine::update_prefs(const std::function<void(AudioPrefs&)>& change)
{
    // This changes the copy inside `controls`, which the transmitter is then given as a whole. The
    // threads get the change before the document is written.
    change(controls.prefs);
    update_threads();
    store.write_text(prefs_document, write_prefs(prefs()));
}

void Engine::apply_prefs(const json& payload, bool always_reopen)
{
    // What decides which device is opened. A payload that only moves the activation threshold
    // leaves these four alone, and the streams stay open.
    auto choices = [this] {
        return std::tuple(prefs().input.id, prefs().output.id, prefs().input.backend, prefs().output.backend);
    };
    const auto before = choices();
    update_prefs([&](AudioPrefs& prefs) { prefs = merged(prefs, payload); });
    if (always_reopen || choices() != before)
        devices->reopen();
    emit_state();
}

void Engine::set_device(Direction direction, const std::string& id, const std::string& name)
{
    update_prefs([&](AudioPrefs& prefs) {
        DeviceChoice& choice = direction == Direction::Input ? prefs.input : prefs.output;
        // An empty id stands for the default device.
        choice.id = id.empty() ? DeviceChoice().id : id;
        choice.name = name;
    });
    devices->reopen();
    emit_state();
}

void Engine::set_level_test(bool running, bool is_heard)
{
    controls.level_test = running;
    // The old monitor is removed first, so a second call with `is_heard` does not leave two feeds
    // playing the same voice.
    if (controls.monitor)
        remove_feed(std::exchange(controls.monitor, nullptr));
    if (is_heard)
        add_feed(controls.monitor = std::make_shared<Feed>(""));
    update_threads();
}

// The own voice

void Engine::set_uplink(Send send)
{
    controls.send = std::move(send);
    update_threads();
}

void Engine::on_own_talk(const TalkEvent& event)
{
    // Kept because state() reports it; it has to be set before the event goes out.
    talk = event;
    tell_talk(event);
    emit_state();
}

void Engine::set_ptt_held(bool held)
{
    // A repeated report of the same state costs neither the threads nor the page anything.
    if (std::exchange(controls.ptt_held, held) == held)
        return;
    update_threads();
    emit_state();
}

void Engine::client_left(const std::string& connection_id, std::uint16_t client_id)
{
    // What plugins set for the client goes, but the user's own volume for it stays. If the id is
    // given to somebody else, client_entered() drops that.
    forget_plugins_clients(
        [client = StreamKey{client_id, connection_id}](const StreamKey& it) { return it == client; });
    mixer.forget({client_id, connection_id});
}

void Engine::set_incoming_whispers(bool heard, WhisperExceptions exceptions)
{
    whisper_exceptions = std::move(exceptions);
    // Whether a client is an exception was settled when it was introduced, by the old list. All
    // are forgotten, so that they are introduced again by the new one.
    mixer.forget_everybody();
    mixer.adjust([&](MixSettings& mix) {
        mix.hears_whispers = heard;
        mix.has_whisper_exceptions = !whisper_exceptions.empty();
    });
}

// The others' voices

void Engine::push_downlink(const std::string& connection_id, const protocol::VoiceFrame& frame)
{
    // Most of the work is done on the caller's thread, and the core is only bothered when push()
    // answers that there is news.
    if (StreamKey key{frame.client_id, connection_id}; mixer.push(key, frame))
        core.post([this, key = std::move(key)] { on_stream_news(key); });
}

// The stream is asked again, since it may have been stopped or dropped while the news was under way.
void Engine::on_stream_news(const StreamKey& key)
{
    // Nothing more is told of a stranger. Once it is introduced, client_entered() or let_in()
    // comes back here for the stream.
    if (mixer.is_stranger(key))
        return tell_stranger(key);
    if (const auto stream = mixer.find(key); stream && stream->is_talking())
        tell_talk({.connection_id = key.connection_id,
                   .client_id = key.client_id,
                   .talking = true,
                   .whispering = stream->is_whispering()});
    keep_watch();
}

void Engine::tell_stopped(const std::vector<StreamKey>& keys)
{
    for (const StreamKey& key : keys)
        tell_talk({.connection_id = key.connection_id, .client_id = key.client_id});
}

void Engine::keep_watch()
{
    // At most one timer is pending, and the chain ends by itself once the mixer is idle and
    // nothing is recorded. Whatever gives it work must therefore call this again.
    if (next_watch || (mixer.is_idle() && !controls.recording))
        return;
    next_watch = Loop::here().after(100ms, [this] {
        // Cleared first, else the call at the end would take this timer for a pending one and the
        // watch would stop.
        next_watch = nullptr;
        if (controls.recording)
            controls.recording->collect();
        tell_stopped(mixer.watch(Loop::here().now()));
        keep_watch();
    });
}

void Engine::drop_connection(const std::string& connection_id)
{
    // No frame will end these streams any more, so their talkers are reported as stopped here.
    tell_stopped(mixer.drop(connection_id));
    forget_plugins_clients([&](const StreamKey& client) { return client.connection_id == connection_id; });
}

std::set<std::uint16_t> Engine::remote_talkers(const std::string& connection_id) const
{
    return mixer.talkers(connection_id);
}

void Engine::set_client_audio(const StreamKey& client, std::optional<double> volume, std::optional<bool> muted,
                              std::optional<double> latency_ms)
{
    mixer.adjust([&](MixSettings& mix) {
        // Creates the entry if there is none. What is not given keeps its value; a volume of 150
        // percent is stored as 1.5.
        ClientAudio& audio = mix.clients[client];
        if (volume)
            audio.volume = factor_up_to(far_beyond_clipping, *volume / 100);
        audio.muted = muted.value_or(audio.muted);
        if (latency_ms)
            audio.latency_ms = unsigned(std::clamp<std::int64_t>(saturate(*latency_ms), 0, most_latency_ms));
    });
}

void Engine::client_audio_is_for(const StreamKey& client, std::string unique_id)
{
    // Without a unique id there is nothing to compare later, and an owner noted earlier stays.
    if (!unique_id.empty())
        client_audio_owners[client] = std::move(unique_id);
}

void Engine::client_entered(const StreamKey& client, std::string_view unique_id)
{
    const auto owner = client_audio_owners.find(client);
    // Client ids are used again: if 5 belonged to one person and now comes with another unique id,
    // the volume and mute set for the first must not fall on the second. Settings without a noted
    // owner are kept.
    if (owner != client_audio_owners.end() && owner->second != unique_id) {
        client_audio_owners.erase(owner);
        mixer.adjust([&](MixSettings& mix) { mix.clients.erase(client); });
    }
    if (mixer.introduce(client, whisper_exceptions.contains(unique_id)))
        on_stream_news(client);
}

void Engine::let_in(const StreamKey& client)
{
    // Introduced as no exception, without a look at the list.
    if (mixer.introduce(client, false))
        on_stream_news(client);
}

void Engine::set_plugin_audio(const std::string& plugin, const StreamKey& client, std::optional<double> factor,
                              std::optional<bool> muted)
{
    mixer.adjust([&](MixSettings& mix) {
        auto& clients = mix.plugins[plugin];
        PluginAudio& audio = clients[client];
        if (factor)
            audio.volume = factor_up_to(far_beyond_clipping, *factor);
        audio.muted = muted.value_or(audio.muted);
        // An entry that is back at its defaults is removed, so the map holds only clients for
        // which the plugin changes something.
        if (audio == PluginAudio())
            clients.erase(client);
    });
}

std::size_t Engine::forget_plugin(const std::string& plugin)
{
    std::size_t volumes = 0;
    mixer.adjust([&](MixSettings& mix) {
        // Counts the changed volumes only, not clients that were merely muted. An unknown plugin
        // gets an empty entry for a moment and gives 0.
        for (const auto& [client, audio] : mix.plugins[plugin])
            volumes += audio.volume != 1;
        mix.plugins.erase(plugin);
    });
    return volumes;
}

void Engine::forget_plugins_clients(const std::function<bool(const StreamKey&)>& is_meant)
{
    mixer.adjust([&](MixSettings& mix) {
        for (auto& [plugin, clients] : mix.plugins)
            std::erase_if(clients, [&](const auto& client) { return is_meant(client.first); });
    });
}

void Engine::place_by_plugins(std::optional<std::map<StreamKey, float>> places)
{
    mixer.adjust([&](MixSettings& mix) { mix.plugin_places = std::move(places); });
}

json Engine::set_spatial(const json& payload, const std::string& active_connection)
{
    // Written only when apply() says so, but the gains and the event go out in any case, so the
    // caller and the page see the same state.
    if (room.apply(payload, active_connection))
        store.write(spatial_document, room.document());
    auto gains = room.gains();
    mixer.adjust([&](MixSettings& mix) { mix.spatial_gains = std::move(gains); });
    const json state = room.state();
    outbox.emit("voice:on-spatial-changed", state);
    return state;
}

// Sounds and recordings

void Engine::play_local_sound(dsp::Samples samples, double percent)
{
    // Else all that happened in the meantime would sound at once when the speakers come back.
    if (speaker_error)
        return;
    mixer.play_sound(std::make_shared<Sound>(std::move(samples), factor_up_to(2, percent / 100)));
    keep_watch();
}

bool Engine::play_transmit_sound(dsp::Samples samples, double factor, bool hear_local, bool mute_mic)
{
    // The samples are copied here, because they are moved into the transmitted sound below. This
    // part is heard even if the microphone is closed and the answer is false.
    if (hear_local)
        play_local_sound(samples, factor * 100);
    if (!devices->is_input_open())
        return false;
    // Takes the place of a sound that is still being sent. The factor is limited to 2.
    controls.sound = std::make_shared<Sound>(std::move(samples), factor_up_to(2, factor));
    controls.sound_replaces_voice = mute_mic;
    update_threads();
    return true;
}

void Engine::stop_transmit_sound()
{
    controls.sound = nullptr;
    update_threads();
}

std::shared_ptr<const Recording> Engine::start_recording()
{
    controls.recording = std::make_shared<Recording>();
    // Hands the recording to the transmitter and the mixer and makes the microphone wanted, even
    // without a connection.
    update_threads();
    // Needed here, as the timer may be at rest while nobody talks, and it is what calls collect().
    keep_watch();
    return controls.recording;
}

std::shared_ptr<const Recording> Engine::stop_recording()
{
    std::shared_ptr<Recording> recording = std::exchange(controls.recording, nullptr);
    // The transmitter and the mixer are given settings without the recording before it is
    // finished. If none was running, the answer is null.
    update_threads();
    if (recording)
        recording->finish();
    return recording;
}

} // namespace orvane_yorn::voice
