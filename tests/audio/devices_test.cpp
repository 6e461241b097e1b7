/*
 * Checks which sound devices the program opens, when it opens them again and what the user is told
 * about it. The first tests plug, break and hold back made-up devices, move the clock and then
 * compare the running device, the number of starts and the events. Two tests about the choice of
 * sound system and a hanging device use their own systems in place of the usual ones. The last
 * ones run real ALSA on a virtual card that reads, writes and fails through files in a temporary
 * folder, so they wait for conditions instead of counting frames.
 */
#include "audio/studio.hpp"
#include "voice/wav.hpp"

#include <latch>

namespace orvane_yorn::tests {
namespace {

using testing::ElementsAre, testing::SizeIs;

struct Devices : testing::Test, Studio {};

TEST_F(Devices, AreListedAndChosenByIdThenNameThenDefault)
{
    EXPECT_EQ(rig.get("voice:get-devices")["outputs"], R"([
        {"driver": "wasapi", "id": "ma-built-in", "name": "built-in", "isDefault": true, "outputDefault": true},
        {"driver": "wasapi", "id": "ma-headset", "name": "headset", "isDefault": false, "outputDefault": false}])"_json);
    // Payload, stored id and opened device. An id that is gone stays stored while the name finds
    // the device; if the name is gone too, the default is opened. " ma-default " is stored as
    // given but understood without its spaces, and it wins over the name beside it. An empty text
    // is stored as "default".
    const std::tuple<json, std::string, std::string> cases[] = {
        {"ma-headset", "ma-headset", "headset"},
        {"ma-headset", "ma-headset", "headset"},
        {{{"id", "ma-gone"}, {"name", "headset"}}, "ma-gone", "headset"},
        {{{"id", "ma-gone"}, {"name", "gone"}}, "ma-gone", "built-in"},
        {{{"id", " ma-default "}, {"name", "headset"}}, " ma-default ", "built-in"},
        {"", "default", "built-in"},
    };
    for (const auto& [payload, stored, opened] : cases) {
        const int before = sound.starts(Output);
        EXPECT_EQ(rig.get("voice:set-output-device", payload)["outputDeviceId"], stored);
        settle();
        EXPECT_EQ(sound.running(Output), opened) << payload;
        // Each choice opens the output exactly once more, even when the same device is chosen
        // again as in the second row.
        EXPECT_EQ(sound.starts(Output), before + 1);
    }
}

TEST_F(Devices, OnlySomeSettingsReopenThem)
{
    // The last value is how many more times the output is started. A change that concerns only the
    // microphone must not interrupt what the user hears.
    const std::tuple<std::string, json, int> cases[] = {
        {"voice:apply-startup-preferences", {{"inputDeviceName", "x"}}, 0},
        {"voice:set-audio-backends", {{"captureBackend", "alsa"}}, 0},
        {"voice:apply-startup-preferences", {{"playbackBackend", "alsa"}}, 1},
        {"voice:apply-audio-settings", json::object(), 1},
        {"voice:recover-capture-after-media", nullptr, 0},
    };
    for (const auto& [command, payload, more] : cases) {
        const int before = sound.starts(Output);
        rig.get(command, payload);
        settle();
        EXPECT_EQ(sound.starts(Output), before + more) << command << payload;
    }
    EXPECT_EQ(rig.get("voice:apply-audio-settings", json::object())["restarted"], true);
}

TEST_F(Devices, TheMicrophoneIsOpenOnlyWhileSomethingWantsIt)
{
    // Returns the microphone that is open once the command has taken effect, or an empty text if
    // it is closed.
    auto after = [&](const std::string& command, const json& payload = {}) {
        rig.get(command, payload);
        settle();
        return sound.running(Input);
    };
    EXPECT_EQ(sound.running(Input), "");
    EXPECT_EQ(after("voice:start-mic-level-test", {{"inputDeviceId", "ma-headset"}}), "headset");
    // The recording and the level test now both want the microphone. It stays open when the test
    // stops and closes only with the recording.
    EXPECT_EQ(after("voice:start-recording"), "headset");
    EXPECT_EQ(after("voice:stop-mic-level-test"), "headset");
    EXPECT_EQ(after("voice:stop-recording"), "");
    connect();
    // The device chosen for the level test is still the chosen one for the connection.
    EXPECT_EQ(sound.running(Input), "headset");
    EXPECT_EQ(after("connection:disconnect", {{"connectionId", "a"}}), "");

    // Two windows may test at once.
    rig.get("voice:start-mic-level-test", {}, "settings");
    EXPECT_EQ(after("voice:start-mic-level-test"), "headset");
    EXPECT_EQ(after("voice:stop-mic-level-test"), "headset");
    // A window that is gone can no longer send a stop, so its destruction has to end the test. The
    // get-state after it changes nothing and only serves to look at the microphone.
    features::audio::feature.on_window(*rig.app, {"settings", desktop::WindowEvent::Kind::Destroyed});
    EXPECT_EQ(after("voice:get-state"), "");
}

TEST_F(Devices, AFailureIsToldOnceAndTriedAgainUntilItWorks)
{
    // Each row breaks both directions at a different step; the first text is for the microphone,
    // the second for the speakers.
    const std::pair<MadeUpSound::Hardware, std::array<std::string, 2>> cases[] = {
        {{.usual = ""}, {"Kein Mikrofon gefunden", "Kein Wiedergabegerät gefunden"}},
        {{.failing_step = "open"}, {"Mikrofon nicht nutzbar: busy", "Wiedergabegerät nicht nutzbar: busy"}},
        {{.format = voice::SampleFormat::U8},
         {"Mikrofonformat U8 nicht unterstützt", "Ausgabeformat U8 nicht unterstützt"}},
        {{.failing_step = "prepare"}, {"Mikrofon fehlgeschlagen: busy", "Wiedergabe fehlgeschlagen: busy"}},
        {{.failing_step = "start"}, {"Mikrofon startet nicht: busy", "Wiedergabe startet nicht: busy"}},
    };
    // Without a connection nothing would want the microphone, and its errors would not appear.
    connect();
    for (const auto& [broken, errors] : cases) {
        const std::size_t warned = warnings.all().size();
        sound.plug(Input, broken);
        sound.plug(Output, broken);
        rig.get("voice:apply-audio-settings", json::object());
        settle();
        // The state has room for one error only, and the microphone's comes first. The device
        // faults below show both.
        EXPECT_EQ(state()["audioError"], errors[0]);
        EXPECT_EQ(rig.get("voice:get-device-faults"), json({{"input", errors[0]}, {"output", errors[1]}}));
        EXPECT_EQ(rig.app->directory.hardware, (voice::Hardware{false, false}));
        // From here on the indexes count only new events. The failed tries of the next two seconds
        // must not add one.
        rig.lines.clear();
        wait(2s);
        EXPECT_THAT(rig.events("voice:on-state-changed"), SizeIs(0));

        sound.plug(Input, {});
        wait(2s);
        // With the microphone back, the error of the speakers moves up into the state and causes
        // the first event.
        EXPECT_EQ(rig.events("voice:on-state-changed").at(0)["audioError"], errors[1]);
        EXPECT_THAT(rig.events("voice:on-device-faults-changed"),
                    ElementsAre(json({{"input", ""}, {"output", errors[1]}})));
        const int microphone_starts = sound.starts(Input);
        sound.plug(Output, {});
        wait(2s);
        EXPECT_EQ(rig.events("voice:on-state-changed").at(1)["audioError"], "");
        // Repairing the speakers must not interrupt the microphone.
        EXPECT_EQ(sound.starts(Input), microphone_starts);
        // One warning for each direction, however often the device was tried.
        EXPECT_THAT(warnings.all(), SizeIs(warned + 2));
    }
}

TEST_F(Devices, ALostStreamIsOpenedAnewAtOnceButOnlyOnceASecondAndWithoutTheOther)
{
    connect();
    // Makes the stream older than a second, so that the first loss below is not held back by the
    // limit.
    wait(1s);
    // The first loss is repaired after 100 ms. The second follows right after that start and has
    // to wait until a second has passed.
    for (const Loop::Time pause : {100ms, 1000ms}) {
        const int before = sound.starts(Input);
        sound.lose(Input);
        settle();
        // One millisecond before the time nothing may have happened yet, which together with the
        // next wait fixes the exact moment.
        wait(pause - 1ms);
        EXPECT_EQ(sound.starts(Input), before);
        wait(1ms);
        EXPECT_EQ(sound.starts(Input), before + 1);
    }
    EXPECT_EQ(sound.starts(Output), 1);
    EXPECT_THAT(warnings.all(), ElementsAre("[audio] input stream: gone", "[audio] input stream: gone"));
}

TEST_F(Devices, AMicrophoneThatGivesNothingEndsTheTalkAndIsToldOf)
{
    const auto ear = connect();
    next_frame(*ear);
    rig.loop.until([&] { return state()["talking"] == true; });
    // The stream stays open but delivers no samples, so there is no error from the device to react
    // to. The program has to notice the lack of samples itself.
    sound.hold_back(true);
    rig.loop.until([&] { return state()["talking"] == false && state()["audioError"] != ""; });
    sound.hold_back(false);
    rig.loop.until([&] { return state()["audioError"] == ""; });
}

TEST_F(Devices, FollowTheDefaultAndReturnToTheChosenOne)
{
    sound.plug(Output, {.usual = "headset"});
    wait(2s);
    EXPECT_EQ(sound.running(Output), "headset");

    // This device does not exist yet. The choice is kept, and the device is opened as soon as it
    // appears, although the default is another one.
    rig.get("voice:set-output-device", "ma-television");
    settle();
    sound.plug(Output, {.devices = {"television"}, .usual = "headset"});
    wait(2s);
    EXPECT_EQ(sound.running(Output), "television");

    const int before = sound.starts(Output);
    // Only the default changes here. As the chosen device is running, nothing may be opened again.
    sound.plug(Output, {.devices = {"television"}});
    wait(2s);
    EXPECT_EQ(sound.starts(Output), before);

    sound.plug(Output, {.devices = {"laptop"}, .usual = "laptop"});
    wait(2s);
    EXPECT_EQ(rig.events("voice:on-notice").back(),
              R"({"level": "warn", "message": "„television“ ist weg. Du hörst jetzt über „laptop“."})"_json);
    sound.plug(Output, {.devices = {"television", "laptop"}, .usual = "laptop"});
    wait(2s);
    EXPECT_EQ(rig.events("voice:on-notice").back(),
              R"({"level": "info", "message": "„television“ ist wieder da."})"_json);
}

// To be told of a microphone that the desktop has chosen is as good as of one that was chosen here.
TEST_F(Devices, AnotherMicrophoneThatHearsTheUserIsToldUnlessTheyHaveChosenItOnTheDesktop)
{
    connect();
    // The steps build on each other. First the default moves to "headset" while the old device is
    // still there, which is the user's own choice and not told. Then "headset" disappears and
    // "built-in" takes over, which is told, and so is its return.
    const std::pair<MadeUpSound::Hardware, std::string> changes[] = {
        {{.usual = "headset"}, ""},
        {{.devices = {"built-in"}}, "„headset“ ist weg. Andere hören dich jetzt über „built-in“."},
        {{.usual = "headset"}, "„headset“ ist wieder da."},
    };
    for (const auto& [hardware, told] : changes) {
        // Leaves only the notices of this step, so an empty list means that nothing was said.
        rig.lines.clear();
        sound.plug(Input, hardware);
        wait(2s);
        EXPECT_EQ(sound.running(Input), hardware.usual);
        const auto events = rig.events("voice:on-notice");
        EXPECT_EQ(events.empty() ? "" : text(events.back(), "message"), told);
    }
}

TEST(SoundSystems, TheServerIsPreferredUnlessTheUserHasChosenTheCards)
{
    // A second set of made-up devices plays the sound server, while the studio's own stand for the
    // cards.
    MadeUpSound server;
    Studio studio({.server = server.system()});
    // Backend, whether the server has a device, and what then runs on the server and on the cards.
    // Only "auto" falls back to the cards; "pulse" without a server device stays silent.
    const std::tuple<std::string, bool, std::string, std::string> cases[] = {
        {"auto", true, "built-in", ""}, {"alsa", true, "", "built-in"},  {"pulse", true, "built-in", ""},
        {"pulse", false, "", ""},       {"auto", false, "", "built-in"},
    };
    for (const auto& [backend, is_there, on_server, on_cards] : cases) {
        server.plug(Output, is_there ? MadeUpSound::Hardware() : MadeUpSound::Hardware{.usual = ""});
        studio.rig.get("voice:set-audio-backends", {{"playbackBackend", backend}});
        studio.wait(2s);
        EXPECT_EQ(server.running(Output), on_server) << backend << is_there;
        EXPECT_EQ(studio.sound.running(Output), on_cards) << backend << is_there;
    }
}

TEST(SoundSystems, TheListDoesNotWaitForADeviceThatHangs)
{
    struct Hanging : voice::SoundSystem {
        std::vector<voice::Device> devices(voice::Direction) override { return {{"card", "card"}}; }
        std::string default_device(voice::Direction) override { return "default"; }
        Result<std::unique_ptr<voice::DeviceStream>> open(voice::Direction, const std::string&) override
        {
            // Fails quickly at first, so the studio can start, and blocks only once the test has
            // set the flag.
            if (hangs)
                let_go.wait();
            return fail(verbatim("timeout"));
        }

        // Atomic, because the test sets it while another thread may be opening the device.
        std::atomic<bool> hangs = false;
        std::latch let_go{1};
    };
    auto given = std::make_unique<Hanging>();
    // The ownership moves into the studio below. The reference stays valid as long as the studio
    // keeps the object.
    Hanging& cards = *given;
    Studio studio({.cards = std::move(given)});
    cards.hangs = true;
    // The program tries a failed device again on its own; this lets the next try run into the
    // latch before the list is asked for.
    studio.rig.loop->advance(2s);
    // Only begins the command, so the test can move the clock while the answer is still open.
    const int call = studio.rig.begin("voice:get-devices");
    studio.rig.loop->advance(1s);
    studio.rig.loop.until([&] { return studio.rig.is_answered(call); });
    // Without this the blocked open would never return, and the studio could not be taken down.
    cards.let_go.count_down();
}

TEST(Alsa, WithoutAnyDeviceTheUserIsToldAndTheLogStaysQuiet)
{
    Studio studio({.cards = voice::alsa_sound_system()});
    // Several tries pass, yet a single warning is expected at the end.
    for (int tries = 0; tries < 3; ++tries)
        studio.wait(2s);
    // Only the speakers are reported: without a connection nothing wants the microphone.
    EXPECT_EQ(studio.state()["audioError"], "Kein Wiedergabegerät gefunden");
    EXPECT_EQ(studio.rig.get("voice:get-devices"), R"({"inputs": [], "outputs": []})"_json);
    EXPECT_THAT(studio.warnings.all(), SizeIs(1));
}

// ALSA itself, on the devices of tests/sound_card.
struct SoundCard {
    SoundCard()
    {
        // ALSA reads these variables when it is used, so they must be set before the first device
        // is listed or opened. The members are already built when this body runs, so the folder's
        // path can be used.
        setenv("ALSA_CONFIG_PATH", (source_folder() / "tests/sound_card/asound.conf").c_str(), 1);
        setenv("ALSA_PLUGIN_DIR", (build_folder() / "alsa").c_str(), 1);
        setenv("YORN_SOUND_CARD", files.path.c_str(), 1);
        put_file(files.path / "microphone.wav", wav_file(pcm_of(tone(48000))));
    }

    // An empty configuration leaves the tests that follow without the virtual devices.
    ~SoundCard() { setenv("ALSA_CONFIG_PATH", "/dev/null", 1); }

    TempFolder files;
};

// SoundCard comes before Studio, so the variables are set before the program opens ALSA, and the
// folder outlives the streams that use it.
struct OnTheCard : testing::Test, SoundCard, Studio {
    OnTheCard()
        : Studio({.cards = voice::alsa_sound_system()})
    {
    }

    // Reads the first channel of the raw output from its high byte alone, which is precise enough
    // for a loudness. A byte of 64 becomes 64 / 128 = 0.5. The file may still be growing, so an
    // incomplete step of four bytes at the end is left out.
    Samples played() const
    {
        const std::string raw = contents(files.path / "speakers.raw");
        Samples left;
        for (std::size_t at = 0; at + 4 <= raw.size(); at += 4)
            left.push_back(float(std::int8_t(raw[at + 1])) / 128);
        return left;
    }

    // A slow machine only leaves gaps.
    void expect_sound_both_ways(const Ear& ear)
    {
        // Only frames sent from now on count, so sound from before a fault cannot make the check
        // pass.
        const std::size_t before = ear.heard().size();
        rig.loop.until(
            [&] { return loudness(decoded(std::span<const voice::Uplink>(ear.heard()).subspan(before))) > 0.3; });

        // Removes what was played earlier for the same reason.
        fs::remove(files.path / "speakers.raw");
        rig.loop.until([&] {
            // Gives the client new speech only when the last has run out, so no backlog builds up
            // on a slow machine. The 1000 Hz keep it apart from the tone in the microphone.
            if (engine().remote_talkers("a").empty())
                hear("a", 7, tone(10 * frame_size, 0.4f, 1000));
            rig.loop->advance(100ms);
            return loudness(played(), 1000) > 0.3;
        });
    }
};

TEST_F(OnTheCard, AFileIsSpokenIntoTheMicrophoneAndVoicesReachTheSpeakers)
{
    const auto ear = connect();
    expect_sound_both_ways(*ear);
    std::set<std::string> names;
    // The answer is held in a variable of the loop because the range only refers to a part of it.
    // The set merges devices that are listed more than once.
    for (const json devices = rig.get("voice:get-devices"); const json& entry : devices["inputs"])
        names.insert(entry["name"]);
    EXPECT_THAT(names, ElementsAre("microphone", "speakers"));

    // Without the converter in between they take 16 bits only.
    rig.get("voice:apply-audio-settings", {{"inputDeviceId", "ma-microphone"}, {"outputDeviceId", "ma-speakers"}});
    settle();
    expect_sound_both_ways(*ear);
}

TEST_F(OnTheCard, StreamsSurviveHiccupsAndComeBackAfterUnplugging)
{
    const auto ear = connect();
    // EPIPE is ALSA's error for an overrun or underrun, ESTRPIPE the one for a suspended device.
    // The stream must recover from both without being opened anew.
    for (const char* fault : {"EPIPE", "ESTRPIPE"})
        for (const char* file : {"microphone.fault", "speakers.fault"}) {
            put_file(files.path / file, fault);
            // The card removes the file when it has reported the fault, so its absence shows that
            // the fault has really happened.
            rig.loop.until([&] { return !fs::exists(files.path / file); });
        }
    expect_sound_both_ways(*ear);
    EXPECT_THAT(warnings.all(), testing::Each(testing::Not(testing::HasSubstr("stream"))));

    for (const char* file : {"microphone.fault", "speakers.fault"}) {
        // Unlike the faults above, this one lasts until the file is removed, and the stream is
        // given up with a warning.
        put_file(files.path / file, "STUCK");
        rig.loop.until([&] { return testing::Value(warnings.all(), testing::Contains(testing::HasSubstr("stream"))); });
        fs::remove(files.path / file);
        // The next round waits for a warning of its own, so the old ones must go first.
        warnings.forget();
        wait(1s);
        expect_sound_both_ways(*ear);
    }

    auto wait_for_error = [&](bool standing) {
        // The comma runs the wait first and then gives the comparison as the result, so a second
        // passes before each look.
        rig.loop.until([&] { return wait(1s), (state()["audioError"] != "") == standing; });
    };
    // The device is now gone for good until the file is removed, so the error must stand and then
    // clear by itself.
    put_file(files.path / "microphone.fault", "ENODEV");
    wait_for_error(true);
    fs::remove(files.path / "microphone.fault");
    wait_for_error(false);
    expect_sound_both_ways(*ear);
}

TEST(Alsa, ADeviceWithoutAClockIsHeldToRealTime)
{
    const SoundCard card;
    TestLoop loop;
    // Counted on the stream's thread and read here. It is declared before the stream, so the
    // stream is destroyed first and no callback can reach a dead counter.
    std::atomic<int> periods = 0;
    const auto start = std::chrono::steady_clock::now();
    // The "null" device of ALSA takes data at once. Without a brake in the stream, the 150 periods
    // would be over almost immediately.
    const auto stream = voice::alsa_sound_system()->open(Output, "null").value();
    ASSERT_TRUE(stream->prepare());
    ASSERT_TRUE(stream->start({[&](auto, auto) { ++periods; }, [] { return false; }, nullptr, [](auto) {}}));
    loop.until([&] { return periods > 150; });
    // It may run a second ahead. A slow machine only takes longer.
    EXPECT_GT(std::chrono::steady_clock::now() - start, 400ms);
}

} // namespace
} // namespace orvane_yorn::tests
