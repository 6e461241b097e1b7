/*
 * Connects the page's "voice:" commands, the window events and the tabs' server rows to one voice
 * engine, which the part Audio holds for the whole program. A command reads its payload, changes
 * the engine's preferences or devices, and answers with what the engine then holds. The engine is
 * made at start_engine or at the first call to engine(), so code that must not make one reads the
 * part's pointer instead. Voices come under a client id and a connection id, and the rows of each
 * tab supply the unique id belonging to them. A voice from a client that no row has named goes
 * through ask_who_whispers.
 */
#include "features/audio/audio.hpp"

#include "features/app.hpp"
#include "features/audio/commands.hpp"
#include "session/audio.hpp"
#include "session/people.hpp"
#include "voice/engine.hpp"

namespace orvane_yorn::features::audio {
namespace {

using voice::AudioPrefs;
using voice::Direction;

struct Audio {
    // Others share the engine, such as the functions from feeds_of, so dropping this pointer need
    // not end it. It is therefore shut down by name.
    ~Audio()
    {
        if (engine)
            engine->shut_down();
    }

    // Null until start_engine has run.
    std::shared_ptr<voice::Engine> engine;
    // The default answers nothing, which leaves both spatial commands to the engine until
    // set_spatial_keeper is called.
    SpatialKeeper spatial_keeper = [](const json*) { return std::nullopt; };
    std::map<std::string, bool> level_tests; // by window: whether the user hears themself there
};

// The engine knows one test, while several windows may each want one. It runs while a window is
// left in the map, and is heard if one of them asks for that. With A false and B true the engine
// gets (true, true); once B stops it gets (true, false), and after A (false, false).
void tell_of_level_tests(App& app)
{
    const auto& tests = app.part<Audio>().level_tests;
    engine(app).set_level_test(!tests.empty(), std::ranges::any_of(tests, [](const auto& it) { return it.second; }));
}

void stop_level_test(App& app, const std::string& window)
{
    // A window without a test changes nothing, and then no engine is made just to be told so.
    if (app.part<Audio>().level_tests.erase(window) > 0)
        tell_of_level_tests(app);
}

void on_window(App& app, const desktop::WindowEvent& event)
{
    using enum desktop::WindowEvent::Kind;
    // Without an engine no key is held and no test runs, and keep_keys would make one through
    // engine().
    if (!app.part<Audio>().engine)
        return;
    keep_keys(app, event);
    // A page that reloads, crashes or closes can't send the command that stops its test.
    const bool is_gone = event.kind == LoadStarted || event.kind == PageCrashed || event.kind == Destroyed;
    if (is_gone)
        stop_level_test(app, event.label);
}

// Null where the tabs were given another voice.
voice::Engine* engine_of(const Tab& tab)
{
    return dynamic_cast<voice::Engine*>(tab.directory.voice.get());
}

void introduce(Tab& tab, const Row& client)
{
    voice::Engine* running = engine_of(tab);
    if (!running)
        return;
    // Client ids are told apart only within a connection, so the tab's id is part of the key.
    running->client_entered({std::uint16_t(num(client, "clid")), tab.id}, arg(client, "client_unique_identifier"));
}

// Runs among the tab's tasks for a voice whose client the engine doesn't know. A client in view is
// introduced at once. For another the unique id is fetched first, and the entry made here is taken
// back when the talking is over.
Task<> ask_who_whispers(TabRef tab, std::uint16_t client_id)
{
    voice::Engine* running = engine_of(*tab);
    if (!running)
        co_return;
    if (const Row* client = tab->clients.find(client_id))
        co_return introduce(*tab, *client);
    const std::string unique_id = co_await session::unique_id_of(tab, client_id);
    const voice::StreamKey key{client_id, tab->id};
    // Without a unique id there is nobody to introduce, so the stream is let in under its key
    // alone.
    if (unique_id.empty())
        running->let_in(key);
    else
        running->client_entered(key, unique_id);
    // The wait comes before the look, so an entry stays for at least 30 seconds. Someone who falls
    // silent after 40 seconds is noticed at 60.
    do
        co_await sleep(30s);
    while (running->remote_talkers(tab->id).contains(client_id));
    // A client that has come into view meanwhile has rows of its own, and its entry is left to
    // them.
    if (!tab->clients.find(client_id))
        running->forget(key);
}

// With a channel its clients go out of view, and no line names them.
void lose_sight(const Tab& tab, std::int64_t channel_id)
{
    voice::Engine* running = engine_of(tab);
    if (!running)
        return;
    // Two kinds of client are forgotten: those whose channel is no longer in the tab's tree, and
    // those in the named channel unless the user is in it too. Unsubscribing from channel 7 while
    // sitting in 7 forgets nobody there as long as 7 stands in the tree.
    for (const Row& client : tab.clients)
        if (const std::int64_t where = num(client, "cid");
            !tab.channels.find(where) || (where == channel_id && where != tab.own_channel_id))
            running->forget({std::uint16_t(num(client, "clid")), tab.id});
}

void on_row(Tab& tab, const codec::ParsedCommand& item)
{
    constexpr std::string_view channel_gone[] = {"notifychanneldeleted", "notifychannelhide",
                                                 "notifychannelunsubscribed"};
    // The last branch looks for the engine only when a client left; for other rows it gets null
    // and does nothing.
    if (item.name == "notifycliententerview")
        introduce(tab, item.row);
    else if (std::ranges::count(channel_gone, item.name) > 0)
        lose_sight(tab, num(item.row, "cid"));
    else if (auto* running = item.name == "notifyclientleftview" ? engine_of(tab) : nullptr)
        running->client_left(tab.id, std::uint16_t(num(item.row, "clid")));
}

// Introduces everybody already listed. set_incoming_whispers uses it too, to go through the
// clients again.
void on_connected(App&, Tab& tab)
{
    for (const Row& client : tab.clients)
        introduce(tab, client);
}

// What the devices lack is said in the user's language.
void on_language(App& app)
{
    // Read directly, so that a change of language makes no engine.
    if (const auto& running = app.part<Audio>().engine)
        running->say_faults_anew();
}

// State and devices

Reply get_state(const Ctx& ctx)
{
    // Asks the directory's voice and not engine(), so it also answers where the tabs were given
    // another one.
    return ctx.app->directory.voice->state();
}

// The setter is a template argument, so muting and deafening share this code. The payload is the
// bare boolean.
template <void (*set)(session::Directory&, bool)> Reply switch_tab(const Ctx& ctx, const json& payload)
{
    set(ctx.app->directory, boolean(payload, bare));
    return get_state(ctx);
}

template <Direction direction> Reply set_device(const Ctx& ctx, const json& payload)
{
    const std::string id = id_text(payload, "id");
    const bool is_id_alone = payload.is_string();
    // A payload that is only an id brings no name, so the name is cut from the id: "ma-Headset"
    // gives "Headset", and an id without that prefix serves as it is.
    engine(ctx).set_device(direction, id,
                           is_id_alone ? id.substr(id.starts_with("ma-") ? 3 : 0) : text(payload, "name"));
    return engine(ctx).state();
}

void start_level_test(const Ctx& ctx, const json& payload)
{
    const std::string id = text(payload, "inputDeviceId");
    // The device is set only when the page names one other than the current, so a test on the
    // current input leaves it alone.
    if (!id.empty() && id != engine(ctx).prefs().input.id)
        engine(ctx).set_device(Direction::Input, id, text(payload, "inputDeviceName"));
    // A second start from the same window overwrites its entry, and so only changes whether the
    // user is heard.
    ctx.app->part<Audio>().level_tests[ctx.window] = boolean(payload, "isHeard");
    tell_of_level_tests(*ctx.app);
}

// Preferences

Reply apply_settings(const Ctx& ctx, const json& payload)
{
    engine(ctx).apply_prefs(payload, true);
    // Read back from the engine, so the page sees what was kept and not what it sent.
    json answer = to_json(engine(ctx).prefs());
    answer["restarted"] = true; // else the page says that it takes effect with the next connection
    return answer;
}

void set_backends(const Ctx& ctx, const json& payload)
{
    engine(ctx).update_prefs([&](AudioPrefs& prefs) {
        // A backend that the payload leaves out keeps its present value.
        prefs.input.backend = opt_text(payload, "captureBackend").value_or(prefs.input.backend);
        prefs.output.backend = opt_text(payload, "playbackBackend").value_or(prefs.output.backend);
    });
}

void set_activation(const Ctx& ctx, const json& payload)
{
    engine(ctx).update_prefs([&](AudioPrefs& prefs) {
        // An absent "enabled" counts as true, whereas an absent "pushToTalk" or "threshold" leaves
        // the setting as it was.
        prefs.voice_activation = boolean(payload, "enabled", true);
        prefs.push_to_talk = boolean(payload, "pushToTalk", prefs.push_to_talk);
        if (auto threshold = number(payload, "threshold"))
            prefs.activation_threshold = voice::dsp::threshold_from(*threshold);
    });
    engine(ctx).emit_state();
}

Reply set_activation_mode(const Ctx& ctx, const json& payload)
{
    const std::string mode = id_text(payload, "mode");
    engine(ctx).update_prefs([&](AudioPrefs& prefs) {
        // Any other mode falls back to "volume-gate", so no unknown word gets into the
        // preferences.
        prefs.voice_activation_mode = mode == "hybrid" || mode == "automatic" ? mode : "volume-gate";
    });
    return ok();
}

template <std::uint32_t AudioPrefs::* setting, voice::Range range> void set_percent(const Ctx& ctx, const json& payload)
{
    // A payload without a number counts as 100, and the range then brings each value within its
    // bounds.
    engine(ctx).update_prefs(
        [&](AudioPrefs& prefs) { prefs.*setting = range.nearest(number(payload, bare).value_or(100)); });
}

template <bool AudioPrefs::* setting> Reply set_switch(const Ctx& ctx, const json& payload)
{
    engine(ctx).update_prefs([&](AudioPrefs& prefs) { prefs.*setting = boolean(payload, bare); });
    return ok();
}

Reply set_noise_strength(const Ctx& ctx, const json& payload)
{
    engine(ctx).update_prefs([&](AudioPrefs& prefs) {
        prefs.noise_suppression_strength = voice::strength_range.nearest(number(payload, bare).value_or(0));
        // Derived from the strength after it was brought into range, so the switch and the
        // strength can't disagree.
        prefs.rnnoise = prefs.noise_suppression_strength > 0;
    });
    return ok();
}

// What is heard

void set_incoming_whispers(const Ctx& ctx, const json& payload)
{
    voice::Engine::WhisperExceptions exceptions;
    for (const json& unique_id : member(payload, "exceptions"))
        if (unique_id.is_string())
            exceptions.insert(unique_id);
    engine(ctx).set_incoming_whispers(boolean(payload, "heard", true), std::move(exceptions));
    // The exceptions go by unique id and the streams by client id, so the clients of all tabs are
    // introduced again under the new setting.
    for (const TabRef& tab : ctx.app->directory.tabs)
        on_connected(*ctx.app, *tab);
}

void set_client_audio(const Ctx& ctx, const json& payload)
{
    const std::int64_t id = integer(payload, "clientId").value_or(0);
    // Must come before the narrowing to 16 bits, where 65537 would turn into client 1.
    if (id < 1 || id > UINT16_MAX)
        return;
    // Serves when the payload names no connection: the client is then looked for in the tab that
    // called.
    const std::string own_connection = ctx.tab ? ctx.tab->id : "";
    const voice::StreamKey client = {std::uint16_t(id), opt_text(payload, "connectionId").value_or(own_connection)};
    engine(ctx).set_client_audio(client, number(payload, "volume"), opt_boolean(payload, "muted"),
                                 number(payload, "latencyMs"));
    engine(ctx).client_audio_is_for(client, text(payload, "uniqueId"));
}

Reply get_spatial(const Ctx& ctx)
{
    const std::optional<json> kept = ctx.app->part<Audio>().spatial_keeper(nullptr);
    return kept ? *kept : engine(ctx).spatial_state();
}

Reply set_spatial(const Ctx& ctx, const json& payload)
{
    // The pointer is good only during this call, so a keeper that needs the request later has to
    // copy it.
    const std::optional<json> kept = ctx.app->part<Audio>().spatial_keeper(&payload);
    return kept ? *kept : engine(ctx).set_spatial(payload, ctx.app->directory.active);
}

} // namespace

std::shared_ptr<voice::Voice> start_engine(App& app, voice::SoundSystems systems)
{
    auto engine = std::make_shared<voice::Engine>(app.store, app.outbox, app.texts, std::move(systems));
    // The engine is captured by reference, since a shared pointer kept inside the engine itself
    // would hold it alive for good. The question runs among the tab's tasks; where no tab has that
    // connection, nobody can be asked and the client is let in at once.
    engine->set_stranger_events([&app, &engine = *engine](const voice::StreamKey& client) {
        if (const TabRef tab = app.directory.find(client.connection_id))
            tab->tasks.spawn(ask_who_whispers(tab, client.client_id));
        else
            engine.let_in(client);
    });
    return app.part<Audio>().engine = std::move(engine);
}

voice::Engine& engine(App& app)
{
    // The tabs may have been given another voice.
    if (!app.part<Audio>().engine)
        start_engine(app, {.cards = voice::alsa_sound_system()});
    return *app.part<Audio>().engine;
}

voice::Engine& engine(const Ctx& ctx)
{
    return engine(*ctx.app);
}

OpenFeed feeds_of(App& app)
{
    // Makes sure that there is an engine before its pointer is copied into the answer.
    engine(app);
    // Holds the engine and not the App, so a call from another thread doesn't touch the program's
    // parts.
    return [engine = app.part<Audio>().engine](const std::string& connection_id) {
        auto feed = std::make_shared<voice::Feed>(connection_id);
        engine->add_feed(feed);
        // This second pointer has a count of its own. When its last holder lets go, the deleter
        // takes the feed out of the engine, and the feed captured in it keeps the object alive
        // until then.
        return std::shared_ptr<voice::Feed>(feed.get(), [engine, feed](voice::Feed*) { engine->remove_feed(feed); });
    };
}

void set_spatial_keeper(App& app, SpatialKeeper keeper)
{
    app.part<Audio>().spatial_keeper = std::move(keeper);
}

const Commands commands = {
    {"voice:get-state", get_state},
    {"voice:set-muted", switch_tab<session::set_muted>},
    {"voice:set-deafened", switch_tab<session::set_deafened>},
    {"voice:get-devices", [](Ctx ctx) -> Task<Reply> { co_return co_await engine(ctx).list_devices(); }},
    {"voice:get-device-faults", [](const Ctx& ctx) { return engine(ctx).device_faults(); }},
    {"voice:set-input-device", set_device<Direction::Input>},
    {"voice:set-output-device", set_device<Direction::Output>},
    // No capture takes the microphone away here, and what is lost is opened anew by itself.
    {"voice:recover-capture-after-media", [] {}},
    {"voice:start-mic-level-test", start_level_test},
    {"voice:stop-mic-level-test", [](const Ctx& ctx) { stop_level_test(*ctx.app, ctx.window); }},
    {"voice:get-persisted-audio-preferences", [](const Ctx& ctx) { return to_json(engine(ctx).prefs()); }},
    {"voice:apply-audio-settings", apply_settings},
    {"voice:apply-startup-preferences",
     [](const Ctx& ctx, const json& payload) { engine(ctx).apply_prefs(payload, false); }},
    {"voice:set-audio-backends", set_backends},
    {"voice:set-voice-activation", set_activation},
    {"voice:set-voice-activation-mode", set_activation_mode},
    {"voice:set-master-volume", set_percent<&AudioPrefs::master_volume, voice::master_range>},
    {"voice:set-microphone-volume", set_percent<&AudioPrefs::microphone_volume, voice::microphone_range>},
    {"voice:set-playback-boost", set_percent<&AudioPrefs::playback_boost, voice::boost_range>},
    {"voice:set-auto-gain", set_switch<&AudioPrefs::auto_gain>},
    {"voice:set-echo-cancellation", set_switch<&AudioPrefs::echo_cancellation>},
    {"voice:set-noise-suppression-strength", set_noise_strength},
    {"voice:set-rnnoise",
     [](const Ctx& ctx, const json& payload) {
         // The plain switch becomes a strength, so that set_noise_strength alone decides both
         // settings.
         return set_noise_strength(ctx, boolean(payload, bare) ? voice::usual_strength : 0);
     }},
    {"voice:set-incoming-whispers", set_incoming_whispers},
    {"voice:set-client-local-audio", set_client_audio},
    {"voice:get-spatial-state", get_spatial},
    {"voice:set-spatial-state", set_spatial},
    // The page's own audio path, which is off beside this engine.
    {"voice:send-frame", [] {}},
};

// All three command tables are registered here, and the window hook passes events on to keep_keys,
// as the key and recording sources have no feature of their own.
const Feature feature = {
    .name = "audio",
    .commands = {&commands, &key_commands, &recording_commands},
    .on_row = on_row,
    .on_window = on_window,
    .on_connected = on_connected,
    .on_language = on_language,
};

} // namespace orvane_yorn::features::audio
