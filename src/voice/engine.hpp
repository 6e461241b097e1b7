#pragma once
#include "i18n/i18n.hpp"
#include "runtime/home.hpp"
#include "runtime/outbox.hpp"
#include "store/store.hpp"
#include "voice/devices.hpp"
#include "voice/hotkeys.hpp"
#include "voice/spatial_ui.hpp"
#include "voice/transmitter.hpp"

namespace orvane_yorn::voice {

// The voice engine. What the user has set lives here, on the core; the threads that carry the sound get copies.
//
//   microphone → Capture → Transmitter → uplink          downlink → Stream → Mixer → Playback → speakers
class Engine final : public Voice {
public:
    Engine(store::Store& store, Outbox& outbox, const i18n::Texts& texts, SoundSystems systems);
    // Closes the devices. After this a transport thread may be the last to hold the engine; only it may call it.
    void shut_down();

    void push_downlink(const std::string& connection_id, const protocol::VoiceFrame& frame) override;
    void drop_connection(const std::string& connection_id) override;
    void set_uplink(Send send) override;
    void set_talk_events(std::function<void(TalkEvent)> tell) override { tell_talk = std::move(tell); }
    void set_hardware_events(std::function<void(Hardware)> tell) override { tell_hardware = std::move(tell); }
    void set_audio_view(AudioView next) override;
    std::set<std::uint16_t> remote_talkers(const std::string& connection_id) const override;
    TalkEvent own_talk() const override { return talk; }
    json state() const override;
    // {"input", "output"}: what is wrong with each device, "" for nothing.
    json device_faults() const;
    void emit_state();
    // The user reads another language now.
    void say_faults_anew();

    const AudioPrefs& prefs() const { return controls.prefs; }
    // Saves them, and they take effect; other devices only when those are reopened.
    void update_prefs(const std::function<void(AudioPrefs&)>& change);
    void apply_prefs(const json& payload, bool always_reopen);
    void set_device(Direction direction, const std::string& id, const std::string& name);
    Task<json> list_devices() { return devices->list(); }
    // `is_heard`: by the user, on their speakers.
    void set_level_test(bool running, bool is_heard);

    void set_ptt_held(bool held);
    bool is_ptt_held() const { return controls.ptt_held; }
    // Whether whispers are heard; from people with these unique ids the opposite holds. Whoever is there already has to
    // enter anew.
    using WhisperExceptions = std::set<std::string, std::less<>>;
    void set_incoming_whispers(bool heard, WhisperExceptions exceptions);
    // Out of view. The next who comes may get the id.
    void client_left(const std::string& connection_id, std::uint16_t client_id);
    hotkeys::Hotkeys hotkeys;

    // Each only where it is given. The volume is in percent.
    void set_client_audio(const StreamKey& client, std::optional<double> volume, std::optional<bool> muted,
                          std::optional<double> latency_ms);
    // Whom that is about. When somebody else comes with the same id, it ends.
    void client_audio_is_for(const StreamKey& client, std::string unique_id);
    void client_entered(const StreamKey& client, std::string_view unique_id);
    // Whoever whispers and hasn't entered, since they are out of view, is heard only after `client_entered`, or
    // `let_in` where nobody knows who they are; and so again once they are forgotten.
    void set_stranger_events(std::function<void(StreamKey)> tell) { tell_stranger = std::move(tell); }
    void let_in(const StreamKey& client);
    void forget(const StreamKey& client) { mixer.forget(client); }
    // A plugin's own factor and mute, beside the user's and those of other plugins, until the client leaves.
    void set_plugin_audio(const std::string& plugin, const StreamKey& client, std::optional<double> factor,
                          std::optional<bool> muted);
    // Answers how many clients' volumes it had changed.
    std::size_t forget_plugin(const std::string& plugin);
    // The factors of where plugins have put everybody, in place of where the user has; nothing gives the user's back.
    void place_by_plugins(std::optional<std::map<StreamKey, float>> places);
    json spatial_state() const { return room.state(); }
    json set_spatial(const json& payload, const std::string& active_connection);

    // These two from any thread.
    void add_feed(std::shared_ptr<Feed> feed) { mixer.add_feed(std::move(feed)); }
    void remove_feed(const std::shared_ptr<Feed>& feed) { mixer.remove_feed(feed); }
    // Neither the master volume nor deafening touches these.
    void play_local_sound(dsp::Samples samples, double percent);
    // False when no microphone is open, so that nobody else hears it.
    bool play_transmit_sound(dsp::Samples samples, double factor, bool hear_local, bool mute_mic);
    void stop_transmit_sound();

    std::shared_ptr<const Recording> start_recording();
    // These two are null when none is running.
    std::shared_ptr<const Recording> recording() const { return controls.recording; }
    std::shared_ptr<const Recording> stop_recording();

private:
    // Who hears the user, whether push-to-talk lets them, and whether a whisper is held.
    using Terms = std::tuple<std::optional<Audience>, bool, bool>;

    void update_threads();
    void on_devices_changed();
    std::string said(const std::optional<Error>& error) const { return error ? texts.t(*error) : ""; }
    void on_own_talk(const TalkEvent& event);
    void on_stream_news(const StreamKey& key);
    void tell_stopped(const std::vector<StreamKey>& keys);
    void forget_plugins_clients(const std::function<bool(const StreamKey&)>& is_meant);
    void keep_watch();

    store::Store& store;
    Outbox& outbox;
    const i18n::Texts& texts;
    std::optional<Home> home{std::in_place}; // until it is shut down
    const Home::Road core = home->road(); // from any thread

    TransmitControls controls;
    Terms terms;
    AudioView view;
    std::map<StreamKey, std::string> client_audio_owners; // by unique id
    WhisperExceptions whisper_exceptions;
    spatial_ui::Room room;
    TalkEvent talk;
    std::optional<Error> audio_error, microphone_error, speaker_error;
    std::function<void(TalkEvent)> tell_talk = [](TalkEvent) {};
    std::function<void(Hardware)> tell_hardware = [](Hardware) {};
    std::function<void(StreamKey)> tell_stranger = [this](const StreamKey& client) { let_in(client); };
    Loop::Timer next_watch;

    Mixer mixer;
    Transmitter transmitter;
    std::optional<Capture> capture;
    std::optional<Devices> devices;
};

} // namespace orvane_yorn::voice
