#include "voice/signals.hpp"
#include "voice/transmitter.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace voice;
using protocol::WhisperTargets;

TEST(Activation, OpensAndClosesByLevelAndSpeech)
{
    struct Case {
        std::string mode, frames, open; // L loud, S speech, B both, m half like speech, . neither
    };
    const Case cases[] = {
        {"volume-gate", ".SL......L", "..######.#"},
        {"automatic", "LmSm....................m", "..#####################.."},
        {"hybrid", "L......SLS......", "........######.."},
        {"hybrid", "L..S...", "...###."},
    };
    for (const auto& [mode, frames, expected] : cases) {
        Activation activation;
        std::string open;
        for (char frame : frames) {
            const float speech = frame == 'S' ? 0.7f : frame == 'm' ? 0.5f : 0.2f;
            open +=
                activation.is_open({.voice_activation_mode = mode}, false, frame == 'L' ? 50 : 49, speech) ? '#' : '.';
        }
        EXPECT_EQ(open, expected) << mode;
    }
}

TEST(AutoGain, RaisesAQuietVoiceSlowlyButNeverSilenceOrAPeak)
{
    AutoGain gain;
    auto peak_after = [&](int blocks, float amplitude) {
        dsp::Block block;
        while (blocks-- > 0) {
            std::ranges::copy(tone(block_size, amplitude), block.begin());
            gain.process(block);
        }
        return peak(block);
    };
    EXPECT_NEAR(peak_after(100, 0.002f), 0.002f, 1e-6);
    EXPECT_LT(peak_after(5, 0.03f), 0.04f);
    EXPECT_NEAR(peak_after(500, 0.03f), 0.1414f, 0.002f);
    EXPECT_LE(peak_after(1, 0.5f), 0.9501f);
}

struct Transmitting : testing::Test {
    void say(std::span<const float> samples, unsigned rate = 48000)
    {
        controls.send = [this](const std::string&, Uplink frame) {
            story += frame.opus.empty() ? (frame.whisper ? 'W' : 'V') : (frame.whisper ? 'w' : 'v');
            sent.push_back(std::move(frame));
        };
        transmitter.control(controls);
        transmitter.process({samples, rate, 0, position += samples.size()});
    }

    // v, w: a plain or whispered frame; V, W: their ends; ( and [: the lamp lights for them; ): it goes out
    std::string told() { return std::exchange(story, ""); }

    const Samples frame = tone(frame_size);
    TransmitControls controls{.prefs = {.voice_activation = false}, .audience = Audience{"a"}};
    std::uint64_t position = 0;
    std::string story;
    std::vector<Uplink> sent;
    std::vector<float> levels;
    EchoReference reference;
    Transmitter transmitter{reference,
                            {[this](TalkEvent event) { story += !event.talking ? ')'
                                                           : event.whispering  ? '['
                                                                               : '('; },
                             [this](float level) { levels.push_back(level); }}};
};

TEST_F(Transmitting, AnyRateBecomesFramesThatOthersCanDecode)
{
    controls.prefs.microphone_volume = 50;
    say(tone(8825, 0.4f, 500, 44100), 44100);
    EXPECT_EQ(told(), "v(vvvvvvvvv");
    EXPECT_NEAR(loudness(decoded(sent)), 0.2, 0.03);
}

TEST_F(Transmitting, EveryBurstEndsWithAnEmptyFrameOfItsKindToItsAudience)
{
    const WhisperTargets held{.clients = {5}}, listed{.channels = {9}};
    say(frame);
    controls.audience->whisper = held;
    say(frame);
    controls.audience->whisper = listed;
    say(frame);
    controls.audience->whisper = {};
    say(frame);
    EXPECT_EQ(told(), "v(V)w[wW)v(");
    EXPECT_EQ(sent[2].whisper, held);
    EXPECT_EQ(sent[4].whisper, listed);

    controls.audience = {"b"};
    say(frame);
    controls.audience = {};
    say(frame);
    say(frame);
    EXPECT_EQ(told(), "V)v(V)");
}

TEST_F(Transmitting, PushToTalkIgnoresTheLevel)
{
    controls.prefs = {.push_to_talk = true};
    say(frame);
    controls.ptt_held = true;
    say(Samples(2 * frame_size));
    controls.ptt_held = false;
    say(frame);
    EXPECT_EQ(told(), "v(vV)");
}

TEST_F(Transmitting, SpeechTakesItsQuietBeginningAlongUnlessSomebodyElseMayHearItNow)
{
    const Samples quiet = tone(8 * frame_size, 0.02f);
    controls.prefs = {};
    controls.recording = std::make_shared<Recording>();
    say(quiet);
    say(frame);
    EXPECT_EQ(told(), "v(vvvvv");
    controls.recording->collect();
    EXPECT_EQ(controls.recording->microphone.kept[3 * frame_size - 1], 0);
    EXPECT_NE(controls.recording->microphone.kept[3 * frame_size + 24], 0);

    controls.audience = {};
    say(quiet);
    controls.audience = {"b"};
    say(frame);
    EXPECT_EQ(told(), "V)v(");
    say(quiet);
    controls.audience = {"a"};
    controls.since_position = position;
    say(frame);
    EXPECT_EQ(told(), "vvvvvV)v(");
}

TEST_F(Transmitting, AClosedInputEndsTheBurstAndLeavesNothingOver)
{
    say(tone(frame_size + block_size + 100));
    transmitter.input_closed();
    say(Samples(frame_size - 1));
    EXPECT_EQ(told(), "v(V)");
}

TEST_F(Transmitting, TheLevelIsMeasuredAfterTheGainAndBeforeAllElse)
{
    controls = {.prefs = {.microphone_volume = 200, .noise_suppression_strength = 100, .auto_gain = true}};
    say(Samples(2 * frame_size, 0.05f));
    controls.level_test = true;
    say(Samples(4 * frame_size, 0.05f));
    EXPECT_THAT(levels, testing::ElementsAre(testing::FloatNear(61.6f, 0.01f), testing::FloatNear(61.6f, 0.01f)));
}

TEST_F(Transmitting, ASoundTakesTheMicrophoneAlongOnlyWhileThatIsOpen)
{
    controls.prefs.push_to_talk = true;
    for (auto [held, replaces, heard] : {std::tuple(false, false, false), {true, true, false}, {true, false, true}}) {
        controls.ptt_held = held;
        controls.sound_replaces_voice = replaces;
        controls.sound = std::make_shared<Sound>(tone(5 * frame_size, 0.2f, 1000), 2);
        say(tone(5 * frame_size));
        const Samples samples = decoded(std::exchange(sent, {}));
        EXPECT_GT(loudness(samples, 1000), 0.25);
        EXPECT_EQ(loudness(samples, 500) > 0.1, heard);
    }
    controls.ptt_held = false;
    say(frame);
    told();
    controls.sound = std::make_shared<Sound>(tone(1000), 1);
    say(tone(4 * frame_size));
    EXPECT_EQ(told(), "v(vV)");
}

TEST_F(Transmitting, OnlyWhatIsSentIsRecorded)
{
    controls.recording = std::make_shared<Recording>();
    controls.prefs.push_to_talk = true;
    say(Samples(frame_size, 0.5f));
    controls.ptt_held = true;
    say(Samples(frame_size, 0.5f));
    controls.recording->collect();
    std::deque<std::int16_t> expected(frame_size);
    expected.resize(2 * frame_size, 16383);
    EXPECT_EQ(controls.recording->microphone.kept, expected);
}

TEST_F(Transmitting, TheSuppressorTellsSpeechFromARumbleAndRemovesOnlyThat)
{
    const Samples rumble = noise(50 * frame_size, 0.02f, 0.98f);
    controls.prefs = {.voice_activation_mode = "automatic"};
    say(rumble);
    EXPECT_EQ(told(), "");
    say(tone(25 * frame_size));
    EXPECT_NEAR(loudness(decoded(std::exchange(sent, {}))), 0.4, 0.06);

    controls.prefs = {.voice_activation = false, .noise_suppression_strength = 100};
    say(rumble);
    EXPECT_LT(peak(std::span<const float>(decoded(sent)).last(10 * frame_size)), peak(rumble) / 20);
}

TEST(Denoiser, KeepsTheUntouchedShareInStepWithTheCleanedOne)
{
    // In 10 ms this tone turns into its opposite, so half and half out of step would be silence.
    const Samples input = tone(40 * block_size, 0.4f, 450);
    Denoiser denoiser;
    dsp::Block block;
    for (std::size_t at = 0; at < input.size(); at += block_size) {
        std::copy_n(&input[at], block_size, block.begin());
        denoiser.process(block, 25);
    }
    EXPECT_GT(peak(block), 0.3);
}

TEST_F(Transmitting, WhatTheSpeakersPlayedIsTakenOut)
{
    constexpr std::size_t delay = 15 * block_size;
    const Samples played = noise(300 * block_size, 0.1f, 0.8f);
    controls.prefs.echo_cancellation = true;
    reference.ms_to_speaker = 150;
    say(Samples(block_size, NAN)); // which must not spoil it
    for (std::size_t at = delay; at < played.size(); at += block_size) {
        reference.played.write(std::span(played).subspan(at, block_size));
        say(std::span(played).subspan(at - delay, block_size));
    }
    EXPECT_LT(peak(std::span<const float>(decoded(sent)).last(20 * frame_size)), peak(played) / 10);

    for (int silence = 0; silence < 100; ++silence) {
        reference.played.write(Samples(block_size));
        say(tone(block_size));
    }
    EXPECT_GT(loudness(std::span<const float>(decoded(sent)).last(10 * frame_size)), 0.2);
}

} // namespace
} // namespace orvane_yorn::tests
