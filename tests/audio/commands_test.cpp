/*
 * Drives the voice commands through the program's command interface and checks four things: the
 * answers, the stored documents, the events told to windows, and the sound that comes out. Most
 * tests use one fixture that joins a running program with made-up sound devices, servers and a
 * clock the test moves. A typical path is a command, then made-up speech or received voice, then a
 * measurement of what the speakers play or what an ear gets from the connection. Tables of cases
 * run inside one program, so later rows build on the state left by earlier ones.
 */
#include "audio/studio.hpp"
#include "voice/wav.hpp"

namespace orvane_yorn::tests {
namespace {

using protocol::WhisperTargets;
using testing::ElementsAre, testing::SizeIs, testing::StartsWith;

// A base of its own, placed before Studio in Voice. Bases are destroyed in reverse order, so the
// list is still alive when the program shuts down and its talk callback pushes the last entries.
struct Lamps {
    std::vector<std::string> lamps; // the engine's last events come when the program ends
};

struct Voice : testing::Test, Lamps, Studio {
    // Waits for the store to finish writing before it reads, so the document cannot be older than
    // the last command. The rig's folder is where the program keeps its documents.
    json stored(const std::string& document)
    {
        rig.loop.wait(rig.app->store.written());
        return json::parse(contents(rig.folder.path / document));
    }

    std::size_t state_events() { return rig.events("voice:on-state-changed").size(); }

    // Always feeds 6 frames and listens for 8, so two results may be compared as a ratio. The
    // longer listening also takes in what is delayed by up to two frames, and leaves little over
    // for the next measurement.
    float loudness_of(std::uint16_t client, const std::string& connection = "a")
    {
        hear(connection, client, tone(6 * frame_size));
        return loudness(sound.listen(8 * frame_size));
    }
};

TEST(VoiceStart, TheStateComesFromTheStoredSettings)
{
    Studio studio({},
                  {{"audio-device-prefs.json", R"({"outputDeviceId": "ma-headset", "pushToTalk": true})"},
                   {"spatial-3d.json", R"({"enabled": true})"}});
    // The whole state is compared, so a new field in it must be added here too. Only the output
    // device and push-to-talk come from the stored document; the rest shows the defaults that
    // apply to missing keys.
    EXPECT_EQ(studio.state(), R"({"muted": false, "deafened": false, "talking": false, "inputDeviceId": "default",
        "outputDeviceId": "ma-headset", "voiceActivation": true, "pushToTalk": true, "pttHeld": false,
        "activationThreshold": 50, "micElsewhereActive": false, "nativeVoice": true, "whisperTarget": null,
        "whisperHeld": false, "audioError": ""})"_json);
    EXPECT_EQ(studio.sound.running(Output), "headset");
    EXPECT_EQ(studio.rig.get("voice:get-spatial-state"), R"({"clients": [], "enabled": true, "source": "none",
        "listener": {"x": 0, "y": 0, "z": 0, "yawDeg": 0}, "pluginLocked": false})"_json);
}

TEST(StoredSound, WhatWasNotUnderstoodIsCopiedAsideBeforeItIsReplaced)
{
    using Files = std::map<std::string, std::string>;
    // The documents and the copies that there are after each has been written twice.
    auto use = [](const Files& files) {
        // Each call starts a new program on the given files and ends it on return, so the second
        // call below reads what the first one wrote.
        Studio studio({}, files);
        // The switches change between the rounds, so there is something new to write each time.
        // The second write replaces a document the program wrote itself and must not add another
        // copy.
        for (const bool on : {true, false}) {
            studio.rig.get("voice:apply-audio-settings", {{"activationThreshold", 33.3}});
            studio.rig.get("voice:set-spatial-state", {{"enabled", on}});
            studio.rig.get("voice:set-muted", on);
        }
        studio.rig.loop.wait(studio.rig.app->store.written());
        std::pair<Files, std::multimap<std::string, std::string>> found;
        // A copy is named like "audio-prefs.json.corrupt-…", so its stem is the document's own
        // name and can be matched with the damaged files. The multimap keeps two copies of one
        // document apart, where a map would hide the second.
        for (const auto& entry : fs::directory_iterator(studio.rig.folder.path))
            if (entry.path().extension() == ".json")
                found.first.emplace(entry.path().filename(), contents(entry));
            else if (entry.path().extension().string().starts_with(".corrupt-"))
                found.second.emplace(entry.path().stem(), contents(entry));
        return found;
    };
    // All three are valid JSON. What gets them copied is therefore their content, not a parse
    // error.
    const Files damaged = {
        {"audio-device-prefs.json", R"({"masterVolume": 1.5, "outputDeviceId": "ma-headset"})"},
        {"audio-prefs.json", R"({"inputMuted": true, "outputMuted": 0})"},
        {"spatial-3d.json", R"({"placements": [{"nickname": "kim", "uiY": 1, "uiZ": 2},
                                               {"nickname": "Lu", "uiX": 0.1, "uiZ": -2}]})"},
    };
    const auto [written, copies] = use(damaged);
    // One copy for each document, with the original text unchanged.
    EXPECT_THAT(copies, testing::ElementsAreArray(damaged));
    // A program that starts on its own documents understands all of them and copies nothing.
    EXPECT_THAT(use(written).second, testing::IsEmpty());
}

TEST_F(Voice, SettersAnswerStoreAndTell)
{
    // The keys in changes are merged into the expected document, and events counts the state
    // events that the command must cause.
    struct Case {
        std::string command;
        json payload, answer, changes;
        int events = 0;
    };
    // The order matters. Numbers may come as text, are rounded and then held in range: "250.5"
    // becomes 251, -5 becomes 0 and 1e99 becomes 200, while null and "nan" give the default of
    // 100. A strength of 0.5 rounds to 1 and turns rnnoise on, 0.4 rounds to 0 and turns it off;
    // turning it on after that brings the strength to 70. The second identical set-ptt-held causes
    // no event, because nothing changed. Startup preferences cause an event but leave the document
    // as it is.
    const Case cases[] = {
        {"set-microphone-volume", "250.5", nullptr, {{"microphoneVolume", 251}}},
        {"set-microphone-volume", nullptr, nullptr, {{"microphoneVolume", 100}}},
        {"set-master-volume", -5, nullptr, {{"masterVolume", 0}}},
        {"set-playback-boost", 1e99, nullptr, {{"playbackBoost", 200}}},
        {"set-playback-boost", "nan", nullptr, {{"playbackBoost", 100}}},
        {"set-noise-suppression-strength", 0.5, ok(), {{"noiseSuppressionStrength", 1}, {"rnnoise", true}}},
        {"set-noise-suppression-strength", 0.4, ok(), {{"noiseSuppressionStrength", 0}, {"rnnoise", false}}},
        {"set-rnnoise", true, ok(), {{"noiseSuppressionStrength", 70}, {"rnnoise", true}}},
        {"set-auto-gain", true, ok(), {{"autoGain", true}}},
        {"set-echo-cancellation", true, ok(), {{"echoCancellation", true}}},
        {"set-voice-activation-mode", {{"mode", "hybrid"}}, ok(), {{"voiceActivationMode", "hybrid"}}},
        {"set-voice-activation-mode", "Hybrid", ok(), {{"voiceActivationMode", "volume-gate"}}},
        {"set-audio-backends", {{"playbackBackend", "alsa"}}, nullptr, {{"playbackBackend", "alsa"}}},
        {"set-voice-activation", {{"threshold", 0.5}}, nullptr, {{"activationThreshold", 88}}, 1},
        {"apply-startup-preferences", {{"masterVolume", 50.5}}, nullptr, json::object(), 1},
        {"set-ptt-held", true, nullptr, json::object(), 1},
        {"set-ptt-held", true, nullptr, json::object(), 0},
        {"configure-ptt", {{"enabled", true}, {"binding", "?"}}, {{"backgroundCapable", false}}, json::object(), 0},
        {"configure-hotkey-actions", nullptr, {{"globalCapable", false}}, json::object()},
    };
    // The expected document grows with each case and is always compared whole, so a setter that
    // touches a foreign key fails as well.
    json prefs = rig.get("voice:get-persisted-audio-preferences");
    for (const auto& [command, payload, answer, changes, events] : cases) {
        SCOPED_TRACE(command + " " + payload.dump());
        const std::size_t before = state_events();
        EXPECT_EQ(rig.get("voice:" + command, payload), answer);
        prefs.update(changes);
        EXPECT_EQ(stored("audio-device-prefs.json"), prefs);
        EXPECT_EQ(state_events(), before + events);
    }
}

TEST_F(Voice, TheLevelTestShowsTheMicrophoneWithoutAServer)
{
    rig.get("voice:start-mic-level-test");
    settle();
    // Samples at full scale, which is why the level below is 100.
    sound.speak(Samples(4 * frame_size, 1));
    rig.loop.until([&] { return rig.events("voice:on-mic-level").size() == 2; });
    EXPECT_EQ(rig.events("voice:on-mic-level")[1], json({{"level", 100}}));
    // Even the loudest input is no talk while the microphone is open for the test alone.
    EXPECT_EQ(state()["talking"], false);
}

TEST_F(Voice, WhoTestsTheMicrophoneHearsThemselfOnTheChosenSpeakers)
{
    // Each try speaks and listens for the same two frames. Looking at 500 Hz finds the spoken tone
    // and not just any noise.
    auto hears_themself = [&] {
        sound.speak(tone(2 * frame_size));
        return loudness(sound.listen(2 * frame_size), 500) > 0.1;
    };
    rig.get("voice:start-mic-level-test", {{"isHeard", true}});
    settle();
    // Tried repeatedly, as the sound needs some time on its way from the microphone to the
    // speakers.
    rig.loop.until(hears_themself);
    // A second start without isHeard replaces the first, so the test goes on but the user stops
    // hearing themself. No stop command is needed in between.
    rig.get("voice:start-mic-level-test");
    EXPECT_FALSE(hears_themself());
}

TEST_F(Voice, LampsFollowWhoIsHeard)
{
    const auto ear = connect();
    engine().set_talk_events([&](voice::TalkEvent event) {
        lamps.push_back(fmt::format("{}{} {}", event.connection_id, event.client_id, event.talking ? "on" : "off"));
    });
    // The same client id on two connections makes two separate lamps.
    hear("a", 7, tone(3 * frame_size));
    hear("b", 7, tone(3 * frame_size));
    settle();
    // Time alone puts no lamp out: the speakers have not yet taken the frames, so a7 stays on.
    // Only b7 goes off, because its connection is dropped.
    wait(100ms);
    engine().drop_connection("b");
    EXPECT_THAT(lamps, ElementsAre("a7 on", "b7 on", "b7 off"));
    sound.listen(3 * frame_size);
    wait(100ms);

    next_frame(*ear);
    rig.loop.until([&] { return state()["talking"] == true; });
    // Zeros, so that voice activation closes the microphone by itself. The user's own lamp appears
    // as client 0 of the connection.
    sound.speak(Samples(6 * frame_size));
    rig.loop.until([&] { return rig.events("voice:on-state-changed").back()["talking"] == false; });
    EXPECT_THAT(lamps, ElementsAre("a7 on", "b7 on", "b7 off", "a7 off", "a0 on", "a0 off"));
    // One frame from next_frame and six more until the talk is over, so the microphone does not
    // close on the first silent frame.
    EXPECT_THAT(ear->heard(), SizeIs(1 + 5 + 1));
}

TEST_F(Voice, WhatIsSetForAClientCountsOnHisConnectionOnly)
{
    connect();
    rig.get("voice:set-client-local-audio", {{"clientId", 1}, {"volume", 50}});
    rig.get("voice:set-client-local-audio", {{"clientId", 1}, {"latencyMs", 1e9}});
    // 65538 is 65536 + 2 and would become client 2 if it were cut to 16 bits. Client 2 is measured
    // as audible below, so the id is dropped instead.
    rig.get("voice:set-client-local-audio", {{"clientId", 65538}, {"muted", true}});
    // Mutes client 2 on "b" only; client 2 on "a" gives the plain loudness that the other values
    // are compared with.
    rig.get("voice:set-client-local-audio", {{"connectionId", "b"}, {"clientId", 2}, {"muted", true}});
    rig.get("voice:set-client-local-audio", {{"clientId", 3}, {"volume", "inf"}});
    const float plain = loudness_of(2);
    EXPECT_NEAR(plain, 0.4, 0.05);
    // Half of about 0.4 is about 0.2. The volume of 50 also survives the later command that names
    // only a latency, so the settings of a client are merged.
    EXPECT_NEAR(loudness_of(1), plain / 2, 0.001);
    EXPECT_EQ(loudness_of(2, "b"), 0);
    // An infinite volume is not ignored but held at the upper limit, which lifts about 0.4 to more
    // than 1.
    EXPECT_GT(loudness_of(3), 1);

    // 25 percent of master volume times 200 percent of boost is one half, the plain / 2 expected
    // below. The factor after it belongs to the placement.
    rig.get("voice:set-master-volume", 25);
    rig.get("voice:set-playback-boost", 200);
    const json placed =
        rig.get("voice:set-spatial-state", R"({"enabled": true, "clients": [{"clientId": 2, "uiZ": -5}]})"_json);
    // The windows are told once, with the same content that the caller gets as its answer.
    EXPECT_THAT(rig.events("voice:on-spatial-changed"), ElementsAre(placed));
    EXPECT_EQ(stored("spatial-3d.json")["enabled"], true);
    EXPECT_NEAR(loudness_of(2), plain / 2 * 0.4727, 0.001);
    EXPECT_EQ(rig.get("voice:set-deafened", true)["deafened"], true);
    EXPECT_EQ(loudness_of(2), 0);
}

TEST_F(Voice, WhatIsSetForAClientIsNotForTheNextWithItsId)
{
    connect();
    const float plain = loudness_of(2);
    // The unique id ties the mute to a person, while the client id is only the number that person
    // has at the moment. The characters + and = are part of the id.
    rig.get("voice:set-client-local-audio", {{"clientId", 2}, {"uniqueId", "kim+="}, {"muted", true}});
    rig.server().say("notifycliententerview clid=2 ctid=1 client_unique_identifier=kim+=");
    settle();
    EXPECT_EQ(loudness_of(2), 0);
    // Another person now has number 2, so the mute no longer applies and the plain loudness is
    // back.
    rig.server().say("notifycliententerview clid=2 ctid=1 client_unique_identifier=new=");
    settle();
    EXPECT_NEAR(loudness_of(2), plain, 0.001);
}

TEST_F(Voice, ARefusedWhisperIsSilent)
{
    connect();
    auto enter = [&](const std::string& row) { rig.server().say("notifycliententerview ctid=1 " + row); };
    enter("clid=1 client_unique_identifier=kim=");
    struct Case {
        bool heard;
        std::vector<std::string> exceptions;
        std::vector<bool> hears; // Kim, Lee
    };
    // The exceptions turn the general rule around: with heard set they are the ones refused,
    // without it the only ones let through.
    const Case cases[] = {{true, {}, {true, true}},
                          {true, {"kim=", "lee="}, {false, false}},
                          {false, {"lee="}, {false, true}},
                          {false, {}, {false, false}}};
    for (const auto& [heard, exceptions, hears] : cases) {
        rig.get("voice:set-incoming-whispers", {{"heard", heard}, {"exceptions", exceptions}});
        // Lee enters anew after each change and Kim only once before the loop, so the rule must
        // reach clients who were already there as well as those who come later.
        enter("clid=2 client_unique_identifier=lee=");
        settle();
        std::vector<bool> heard_now;
        for (const std::uint16_t client : {1, 2}) {
            // The last argument makes it a whisper. The loudness_of call below sends ordinary
            // speech from the same client, which no rule may silence.
            hear("a", client, tone(6 * frame_size), true);
            heard_now.push_back(loudness(sound.listen(8 * frame_size)) > 0);
            EXPECT_GT(loudness_of(client), 0);
        }
        EXPECT_EQ(heard_now, hears) << heard << testing::PrintToString(exceptions);
    }
}

TEST_F(Voice, WhoeverWhispersFromOutOfViewIsJudgedByWhoTheyAre)
{
    rig.add_tab("a");
    session::audio_changed(rig.app->directory);
    std::string holder;
    // Plays a server that knows the holder of a client id. With an empty holder it answers with an
    // error and no row, as for an id that nobody has.
    rig.server().on_command = [&](const codec::ParsedCommand& command) {
        if (command.name != "clientgetuidfromclid")
            return;
        const bool is_told = !holder.empty();
        const std::string answer =
            fmt::format("notifyclientuidfromclid clid={} cluid={} nickname=X", arg(command.row, "clid"), holder);
        rig.server().answer(command, is_told ? std::vector{answer} : std::vector<std::string>(),
                            is_told ? "id=0 msg=ok" : "id=2568 msg=no");
    };
    auto is_heard = [&](std::uint16_t client, const std::string& unique_id) {
        // Must be set before the whisper arrives, because the whisper itself makes the program ask
        // who the client is.
        holder = unique_id;
        hear("a", client, tone(6 * frame_size), true);
        settle();
        return loudness(sound.listen(8 * frame_size)) > 0;
    };
    rig.get("voice:set-incoming-whispers", {{"heard", true}, {"exceptions", {"creep="}}});
    // Client 7 is muted as "creep=", yet is heard below while "pia=" holds that number. The person
    // decides, not the id.
    rig.get("voice:set-client-local-audio", {{"clientId", 7}, {"uniqueId", "creep="}, {"muted", true}});
    EXPECT_FALSE(is_heard(8, "creep="));
    EXPECT_TRUE(is_heard(7, "pia="));
    // Someone the server cannot name is not on the list of exceptions, so the general rule applies
    // and they are heard.
    EXPECT_TRUE(is_heard(9, ""));
    // The next two checks swap who holds 7 and 8. They pass only if the earlier answers are no
    // longer used after this time and the server is asked again.
    wait(31s);
    EXPECT_FALSE(is_heard(7, "creep="));
    EXPECT_TRUE(is_heard(8, "pia="));

    // A server that answers late takes nothing from what they said; where nobody is refused it isn't asked.
    for (const bool is_asked : {true, false}) {
        if (!is_asked)
            rig.get("voice:set-incoming-whispers", {{"heard", true}});
        rig.server().on_command = nullptr;
        rig.server().lines.clear();
        // New ids each time, so that no answer from an earlier whisper can stand in for the
        // question counted below.
        const std::uint16_t client = is_asked ? 20 : 21;
        hear("a", client, tone(75 * frame_size), true);
        settle();
        EXPECT_EQ(rig.server().asked("clientgetuidfromclid").size(), is_asked);
        if (is_asked)
            wait(2s);
        const voice::dsp::Samples heard = sound.listen(80 * frame_size);
        // While a question is open the voice is kept back, not dropped: more than 70 of the 75
        // frames must still come after two seconds. Without a question a much lower bound is
        // enough.
        EXPECT_GT(std::ranges::count_if(heard, [](float sample) { return sample != 0; }),
                  (is_asked ? 70 : 15) * std::ptrdiff_t(frame_size));
    }
}

TEST_F(Voice, AHoldTakesItsIdsFromTheTarget)
{
    const auto ear = connect();
    // No target has been started yet, so holding the key has no effect.
    rig.get("voice:set-whisper-held", true);
    EXPECT_EQ(state()["whisperHeld"], false);

    struct Case {
        json target;
        WhisperTargets reached;
        std::size_t errors;
    };
    // Channels come first in the expected pairs, then clients. A userId such as "u-12" gives
    // client 12 only if no ids are listed, and 70000 is dropped because it does not fit 16 bits.
    // If nothing usable is left, the earlier hold keeps its targets. The error counts add up over
    // the rows.
    const Case cases[] = {
        {{{"userId", "u-12"}}, {.clients = {12}}, 0},
        {{{"userId", "u-12"}, {"clientIds", {3, 70000}}, {"channelIds", {4}}}, {{4}, {3}}, 0},
        {{{"clientIds", {70000}}}, {{4}, {3}}, 1}, // the earlier hold goes on
        {{{"userId", "12"}}, {{4}, {3}}, 2},
    };
    for (const auto& [target, reached, errors] : cases) {
        EXPECT_EQ(rig.get("voice:start-whisper", target), target);
        rig.get("voice:set-whisper-held", true);
        EXPECT_EQ(next_frame(*ear).whisper, reached) << target;
        EXPECT_THAT(rig.events("voice:on-whisper-error"), SizeIs(errors));
    }

    // Id 0 is valid and stays, 65536 is out of range and is dropped. The list does not show while
    // a hold is running, so the hold is stopped before the next frame is looked at.
    rig.get("voice:set-whisper-list", {{"clientIds", {0, 9, 65536}}});
    rig.get("voice:stop-whisper");
    // Stopping ends the hold but keeps the last target that was started, even one that could not
    // be used.
    EXPECT_EQ(state()["whisperTarget"], json({{"userId", "12"}}));
    EXPECT_EQ(next_frame(*ear).whisper, WhisperTargets({.clients = {0, 9}}));
    // Without a payload the list is emptied, and the next frame is ordinary speech again.
    rig.get("voice:set-whisper-list");
    EXPECT_EQ(next_frame(*ear).whisper, std::nullopt);
}

TEST_F(Voice, AWhisperGoesOnUntilTheUserEndsIt)
{
    const auto listener = connect("a");
    rig.get("voice:start-whisper", {{"clientIds", {5}}});
    rig.get("voice:set-whisper-held", true);
    // Neither a new connection nor the mute command during the hold may end it or redirect the
    // voice to "b".
    const auto others = connect("b");
    rig.get("voice:set-muted", false);
    EXPECT_EQ(next_frame(*listener).whisper, WhisperTargets({.clients = {5}}));
    rig.get("voice:stop-whisper");
    EXPECT_EQ(next_frame(*others).whisper, std::nullopt);
}

TEST_F(Voice, WhoWhispersWithAMutedMicrophoneIsTold)
{
    connect();
    rig.get("voice:start-whisper", {{"clientIds", {3}}});
    for (const bool muted : {false, true}) {
        rig.get("voice:set-muted", muted);
        rig.get("voice:set-whisper-held", true);
        // The count is 0 after the first round and 1 after the second. Pressing the key while
        // muted causes the error, although the target is unchanged.
        EXPECT_THAT(rig.events("voice:on-whisper-error"), SizeIs(muted));
    }
}

TEST_F(Voice, NewHoldsEndOnlyAHoldWhoseListIsGone)
{
    rig.get("voice:set-voice-activation", {{"enabled", false}, {"pushToTalk", true}});
    // Starts and holds the target afresh for each check, then replaces all configured holds with
    // the one given.
    auto survives = [&](const json& target, const json& hold) {
        rig.get("voice:start-whisper", target);
        rig.get("voice:set-whisper-held", true);
        rig.get("voice:configure-whisper-holds", {{"holds", json::array({hold})}});
        return text(state()["whisperTarget"], "listId") == text(target, "listId");
    };
    const json friends = {{"clientIds", {5}}, {"listId", "friends"}};
    // Ids are compared without surrounding spaces, and a binding counts even if it names no key. A
    // blank binding counts as no hold at all, so the whisper that belongs to it ends.
    EXPECT_TRUE(survives(friends, {{"id", " friends "}, {"binding", "no key"}}));
    EXPECT_FALSE(survives(friends, {{"id", "friends"}, {"binding", " "}}));
    EXPECT_TRUE(survives({{"clientIds", {5}}}, nullptr));
}

TEST_F(Voice, ASoundFileIsPlayedOrRefused)
{
    const std::string path = rig.folder.path / "ring.wav";
    EXPECT_EQ(rig.error_of("voice:play-local-sound"), "Sounddatei nicht gefunden");
    // Only the beginning is compared, because the reason from the system follows it.
    EXPECT_THAT(rig.error_of("voice:play-local-sound", {{"path", path}}), StartsWith("Sounddatei nicht lesbar: "));
    put_file(path, wav_file(pcm_of(tone(frame_size, 0.1f))));
    // 300 is held at full volume: the file was made at 0.1 and comes out at 0.1.
    EXPECT_EQ(rig.get("voice:play-local-sound", {{"path", path}, {"volume", 300}}), ok());
    EXPECT_NEAR(loudness(sound.listen(frame_size)), 0.1, 0.001);

    put_file(path, "no sound");
    EXPECT_EQ(rig.error_of("voice:play-local-sound", {{"path", path}}), "keine WAV-Datei");
}

TEST_F(Voice, TheBuiltInPacksArePlayedAtTheirVolume)
{
    auto loudest = [&](const char* pack, const char* file, double volume) {
        EXPECT_EQ(rig.get("voice:play-local-sound", {{"packId", pack}, {"file", file}, {"volume", volume}}), ok());
        // Listens long enough for the whole sound to play out, otherwise its rest would be
        // measured with the next one.
        return peak(sound.listen(5 * voice::dsp::sample_rate));
    };
    const float full = loudest("speech", "sound.test.wav", 1);
    EXPECT_GT(full, 0.5);
    // Here the volume is a fraction, with 1 as full volume, and anything above such as 50 counts
    // as 1.
    EXPECT_NEAR(loudest("speech", "sound.test.wav", 0.21), 0.21 * full, 0.001);
    EXPECT_EQ(loudest("speech", "sound.test.wav", 50), full);
    EXPECT_GT(loudest("speech_female", "mic_muted.wav", 1), 0.5);
    // An empty name and a path that leads out of the pack are answered like a missing file.
    for (const char* file : {"missing.wav", "", "../../build.json"})
        EXPECT_EQ(rig.error_of("voice:play-local-sound", {{"packId", "speech"}, {"file", file}}),
                  "Sounddatei nicht gefunden");
}

TEST_F(Voice, SoundsDoNotWaitForMissingSpeakers)
{
    sound.plug(Output, {.usual = ""});
    // Gives the program time to notice that no speakers are left. The second wait lets it open the
    // new ones.
    wait(2s);
    engine().play_local_sound(tone(frame_size), 100);
    sound.plug(Output, {});
    wait(2s);
    ASSERT_EQ(sound.running(Output), "built-in");
    // What was played without speakers is dropped and does not come late.
    EXPECT_EQ(peak(sound.listen(frame_size)), 0);
}

TEST_F(Voice, ATransmitSoundDoesNotWaitForTheNextTimeTheMicrophoneOpens)
{
    // At 1000 Hz the jingle can be told apart from the speech that next_frame puts into the
    // microphone. Its 50 frames are far more than the test listens to, so it cannot simply run
    // out.
    const Samples jingle = tone(50 * frame_size, 0.4f, 1000);
    engine().play_transmit_sound(jingle, 1, true, true);
    EXPECT_NEAR(loudness(sound.listen(frame_size), 1000), 0.4, 0.001);
    const auto ear = connect();
    // The jingle began while the microphone was closed, so its remaining frames must not go out
    // now.
    EXPECT_LT(loudness(decoded(std::array{next_frame(*ear)}), 1000), 0.05);

    engine().play_transmit_sound(jingle, 1, false, true);
    // Elements in braces are evaluated from left to right, so the decoder gets the two frames in
    // the order they were sent.
    EXPECT_GT(loudness(decoded(std::array{next_frame(*ear), next_frame(*ear)}), 1000), 0.15);
    // Applying the audio settings restarts the sound and ends the jingle in the middle.
    rig.get("voice:apply-audio-settings", json::object());
    settle();
    EXPECT_LT(loudness(decoded(std::array{next_frame(*ear)}), 1000), 0.05);
}

struct Recording : Voice {
    // Records a tone that is played locally, one frame at a time, then stops with the given
    // payload and returns the answer.
    json record(const json& stop, std::size_t frames = 2)
    {
        EXPECT_EQ(rig.get("voice:start-recording"), json({{"recording", true}}));
        engine().play_local_sound(tone(frames * frame_size), 100);
        // More than the tracks could hold without the core.
        for (std::size_t frame = 0; frame < frames; ++frame) {
            sound.listen(frame_size);
            rig.loop->advance(20ms);
        }
        return rig.get("voice:stop-recording", stop);
    }
};

TEST_F(Recording, ComesAsAListOfBytesUnlessItIsSilentOrDiscarded)
{
    const json empty = {{"empty", true}};
    EXPECT_EQ(record({{"discard", true}}), empty);
    EXPECT_EQ(rig.get("voice:stop-recording"), empty);
    // This time nothing is played, so the recording holds only silence and counts as empty.
    rig.get("voice:start-recording");
    sound.listen(frame_size);
    EXPECT_EQ(rig.get("voice:stop-recording"), empty);
    EXPECT_EQ(rig.get("voice:is-recording"), json({{"recording", false}}));

    const json answer = record({});
    EXPECT_EQ(answer["empty"], false);
    EXPECT_EQ(payload_bytes(answer, "data"), wav_file(pcm_of(tone(2 * frame_size))));
}

TEST_F(Recording, IsKeptUnderATokenUntilItIsWritten)
{
    const std::size_t frames = 600;
    const json token = record({{"keep", true}}, frames)["recording"];
    const std::string path = rig.folder.path / "talk.wav";
    auto save = [&](const std::string& to) {
        return rig.error_of("app:write-binary-file", {{"path", to}, {"recording", token}});
    };
    // A folder cannot be written as a file. The failed attempt must not use up the token, as the
    // user may choose another place.
    EXPECT_NE(save(rig.folder.path), "");
    EXPECT_TRUE(features::audio::has_recording(*rig.app));
    // An update would end the program and lose the recording, so it is refused while one is kept.
    EXPECT_THAT(rig.error_of("updater:download"), testing::HasSubstr("Aufnahme"));
    // An empty text means no error. Writing the file uses up the token, so the same call fails
    // afterwards.
    EXPECT_EQ(save(path), "");
    EXPECT_FALSE(features::audio::has_recording(*rig.app));
    EXPECT_EQ(save(path), "Ungültiger Wert: recording");
    // A WAV header of 44 bytes and 2 bytes for each sample of a single channel.
    EXPECT_EQ(contents(path).size(), 44 + 2 * frames * frame_size);

    const json unwanted = record({{"keep", true}}, 2)["recording"];
    // Naming the token drops a kept recording without writing it; no recording is running at this
    // point.
    rig.get("voice:stop-recording", {{"discard", true}, {"recording", unwanted}});
    EXPECT_FALSE(features::audio::has_recording(*rig.app));
}

TEST_F(Recording, OutlastsAProgramThatEndsWithoutAWord)
{
    const fs::path copies = rig.folder.path / "recordings";
    // Takes the first entry of the folder, so it may only be used while the folder holds a single
    // file.
    auto copy = [&] { return fs::directory_iterator(copies)->path(); };
    auto is_empty = [&] { return !fs::exists(copies) || fs::is_empty(copies); };
    rig.get("voice:start-recording");
    engine().play_local_sound(tone(200 * frame_size), 100);
    for (int frame = 0; frame < 200; ++frame) {
        sound.listen(frame_size);
        rig.loop->advance(20ms);
    }
    settle();
    // Read while the recording is still running: the copy must be a complete WAV file at that
    // moment, as the program could end at any time.
    const Samples kept = voice::dsp::decode_wav(contents(copy())).value();
    // 200 frames were played but only half are required, since the copy may lag behind the
    // recording.
    EXPECT_GE(kept.size(), 100 * frame_size);
    EXPECT_GT(loudness(kept, 500), 0.1);
    EXPECT_EQ(rig.get("voice:take-rescued-recordings"), json::array()); // it is this run's own

    // A copy under another name stands in for the file of an earlier run. It must be made before
    // the discard below, which removes the run's own file.
    const fs::path left = copies / "left.wav";
    fs::copy(copy(), left);
    rig.get("voice:stop-recording", {{"discard", true}});
    const json rescued = rig.get("voice:take-rescued-recordings");
    ASSERT_EQ(rescued.size(), 1);
    EXPECT_EQ(voice::dsp::decode_wav(contents(rescued[0])).value(), kept);
    // Whoever takes a rescued recording removes its file. The folder is empty after that, so the
    // discarded recording has left nothing behind either.
    fs::remove(rescued[0]);
    EXPECT_TRUE(is_empty());
    EXPECT_EQ(rig.get("voice:take-rescued-recordings"), json::array());
}

} // namespace
} // namespace orvane_yorn::tests
