/*
 * Pushes encoded speech into a mixer and counts or measures the blocks it renders. A frame is 20
 * ms long and fills two blocks, so most expected numbers are twice the frames heard. Packets go in
 * by number, an empty one ends a burst, and settings change through one call between them. Further
 * tests take the mix onward to recordings and devices, and the last lets several threads use the
 * mixer at once.
 */
#include "voice/playback.hpp"
#include "voice/signals.hpp"
#include "voice/wav.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace voice;
using testing::ElementsAre, testing::IsEmpty;

struct Mixing : testing::Test {
    bool hear(std::uint16_t id, protocol::VoiceFrame frame = {.codec = 4})
    {
        frame.voice_id = id;
        // The number picks the packet, so a repeated number brings the same sound again.
        frame.payload = speech[id % speech.size()];
        return mixer.push(anna, frame);
    }

    void hear_all(std::uint16_t first, int count)
    {
        while (count-- > 0)
            hear(first++);
    }

    // A packet without payload closes the burst, and what waits is then played even if it is
    // short.
    void end(std::uint16_t id) { mixer.push(anna, {.voice_id = id}); }

    // How many of the next blocks have sound.
    int play(int blocks = 100)
    {
        int sounding = 0;
        for (dsp::Block block_left, block_right; blocks-- > 0;) {
            mixer.render_block(block_left, block_right);
            left.insert(left.end(), block_left.begin(), block_left.end());
            right.insert(right.end(), block_right.begin(), block_right.end());
            // The output of all calls is kept in one row, so later checks can count samples from
            // the first block on.
            sounding += peak(block_left) > 0;
        }
        return sounding;
    }

    // Its first frames are left out: they begin with silence.
    static inline const std::vector<Packet> speech = [] {
        std::vector<Packet> packets = encoded(tone(20 * frame_size));
        return std::vector(packets.begin() + 4, packets.end());
    }();
    const StreamKey anna{7, "a"};
    Mixer mixer;
    Samples left, right;
};

TEST_F(Mixing, AVoiceWaitsForItsPrebufferUnlessItHasEnded)
{
    hear_all(0, 4);
    // Four frames are too few to begin. The fifth starts the voice: one block is played at once,
    // and nine of its ten are left.
    EXPECT_EQ(play(), 0);
    hear(4);
    EXPECT_EQ(play(1), 1);
    end(5);
    EXPECT_EQ(play(), 9);

    mixer.adjust([&](MixSettings& mix) { mix.clients[anna].latency_ms = 200; });
    // 200 ms are ten frames, so nine still wait until the end is told.
    hear_all(6, 9);
    EXPECT_EQ(play(), 0);
    end(15);
    EXPECT_EQ(play(), 18);
}

TEST_F(Mixing, LostPacketsAreMadeUpForAndLateOnesDropped)
{
    // In the first case 12 is made up, in the second 11 to 14. Five missing in a row are too many,
    // so the third gives just its two frames. The last passes from 65535 to 0 and drops what it
    // has had before.
    const std::pair<std::vector<std::uint16_t>, int> cases[] = {
        {{10, 11, 13}, 4}, {{10, 15}, 6}, {{10, 16}, 2}, {{65535, 0, 65535, 0, 1}, 3}};
    for (const auto& [ids, frames] : cases) {
        // Forgets the talker, so that the next case may begin at any number.
        mixer.drop("a");
        for (std::uint16_t id : ids)
            hear(id);
        end(ids.back() + 1);
        EXPECT_EQ(play(), 2 * frames) << testing::PrintToString(ids);
    }
}

TEST_F(Mixing, AGapIsBridgedForATenthOfASecondAndNotRepairedTwice)
{
    hear_all(0, 5);
    // Five frames give ten blocks, and the last two stand in for packet 5.
    EXPECT_EQ(play(12), 12); // one frame is made up
    hear(7);
    // Packet 6 is made up, 7 is played, and five more frames cover the tenth of a second after it.
    // Packet 8 then comes too late for its place.
    EXPECT_EQ(play(), 2 * (1 + 1 + 5));
    hear(8);
    EXPECT_EQ(play(), 0);
}

TEST_F(Mixing, TheResetHintCountsOnlyBetweenBursts)
{
    const protocol::VoiceFrame hinted{.codec = 4, .reset_hint = true};
    hear(100);
    // Within a burst the hint is passed over and 3 is merely late, so only packet 100 is heard.
    // After the end the same packet starts anew.
    hear(3, hinted);
    end(101);
    EXPECT_EQ(play(), 2);
    hear(3, hinted);
    end(4);
    EXPECT_EQ(play(), 2);
}

TEST_F(Mixing, ABacklogIsCutToItsNewestPart)
{
    hear_all(0, 40);
    end(40);
    // Of 80 blocks half are left, which is 20 frames or 400 ms.
    EXPECT_EQ(play(), 40);
}

TEST_F(Mixing, ASteadyTalkerIsOnTimeAgainSomeTimeAfterAStall)
{
    std::uint16_t next = 0;
    auto talk = [&](int frames) {
        for (; frames > 0; --frames, play(2))
            hear(next++);
    };
    talk(50);
    // The stall lasts 22 frames, which then all come at once. Thirty seconds of steady talk must
    // use up that delay.
    play(44);
    hear_all(next, 22);
    next += 22;
    talk(30 * 50);
    end(next);
    // Twelve blocks are the usual five frames of waiting and one to spare.
    EXPECT_LE(play(), 12);
}

TEST_F(Mixing, StereoMusicIsHeardAsItsMeanAndOtherCodecsNotAtAll)
{
    hear(0, {.codec = 2});
    // A packet of this codec doesn't even make its sender a talker.
    EXPECT_THAT(mixer.talkers("a"), IsEmpty());
    Samples left_only;
    for (float sample : tone(10 * frame_size))
        left_only.insert(left_only.end(), {sample, 0});
    std::uint16_t id = 0;
    for (const Packet& packet : encoded(left_only, 2))
        mixer.push(anna, {.voice_id = ++id, .codec = 5, .payload = packet});
    play(20);
    // The tone has a loudness of 0.4 and is on the left only, so the mean puts 0.2 on the right
    // too.
    EXPECT_NEAR(loudness(right), 0.2, 0.03);
}

TEST_F(Mixing, AllGainsMultiply)
{
    mixer.adjust([&](MixSettings& mix) {
        mix = {.volume = 0.5f, .clients = {{anna, {3}}, {{7, "b"}, {0}}}, .spatial_gains = {{anna, {1, 0.25f}}}};
    });
    hear_all(0, 10);
    play(20);
    // 0.4 for the tone, times 0.5 for the volume, times 3 for the client. The right side has a
    // quarter of that.
    EXPECT_NEAR(loudness(left), 0.6, 0.06);
    EXPECT_NEAR(loudness(right), loudness(left) / 4, 0.001);
}

TEST_F(Mixing, WhatPluginsChangeCountsBesideWhatTheUserHasSet)
{
    using Gains = std::pair<float, float>; // of the left and right side, beside how loud it is sent
    const MixSettings user{.clients = {{anna, {0.5f}}}, .spatial_gains = {{anna, {1, 0.5f}}}};
    auto with = [&](decltype(MixSettings::plugins) plugins, decltype(MixSettings::plugin_places) places = {}) {
        MixSettings mix = user;
        mix.plugins = std::move(plugins);
        mix.plugin_places = std::move(places);
        return mix;
    };
    // Gains of plugins multiply with each other and with the user's: 0.5 * 2 * 0.5 is 0.5 again.
    // Muting by either wins over any gain. Places from a plugin replace the user's even when they
    // name nobody, and whoever isn't named is then equally loud on both sides.
    const std::pair<MixSettings, Gains> cases[] = {
        {user, {0.5f, 0.25f}},
        {with({{"one", {{anna, {2}}}}, {"two", {{anna, {0.5f}}}}}), {0.5f, 0.25f}},
        {with({{"one", {{anna, {.muted = true}}}}, {"two", {{anna, {2}}}}}), {0, 0}},
        {with({}, {{{anna, 0.5f}}}), {0.25f, 0.25f}}, // the user's places don't count now
        {with({}, {{}}), {0.5f, 0.5f}},
        {MixSettings{.clients = {{anna, {.muted = true}}}, .plugins = {{"one", {{anna, {2}}}}}}, {0, 0}},
    };
    for (const auto& [settings, gains] : cases) {
        mixer.drop("a");
        mixer.adjust([&](MixSettings& mix) { mix = settings; });
        left.clear();
        right.clear();
        hear_all(0, 10);
        play(20);
        EXPECT_NEAR(loudness(left), 0.4 * gains.first, 0.05) << gains.first;
        EXPECT_NEAR(loudness(right), 0.4 * gains.second, 0.05) << gains.second;
    }
}

TEST_F(Mixing, WhoIsNotHeardLeavesNoBacklog)
{
    for (const MixSettings& silencing : {MixSettings{.clients = {{anna, {.muted = true}}}},
                                         {.deafened_connections = {"a"}},
                                         {.own_clients = {{"a", anna.client_id}}}}) {
        mixer.drop("a");
        mixer.adjust([&](MixSettings& mix) { mix = silencing; });
        hear_all(0, 10);
        end(10);
        // Ten frames are 20 blocks. Fifteen pass unheard but are used up, so only five are left
        // once the voice is let through.
        EXPECT_EQ(play(15), 0);
        mixer.adjust([](MixSettings& mix) { mix = {}; });
        EXPECT_EQ(play(), 5);
    }
}

TEST_F(Mixing, ATalkerStopsWhenPlayedOutOrSilentAndIsForgottenAfterAMinute)
{
    // Pushing answers true when a talker starts and false while they go on. A whisper after being
    // introduced as no whisperer is news again.
    EXPECT_TRUE(hear(0));
    EXPECT_FALSE(hear(1));
    mixer.introduce(anna, false);
    EXPECT_TRUE(hear(2, {.codec = 4, .whisper = true}));
    end(3);
    // The burst has ended but its frames still wait, so the talker hasn't stopped yet.
    EXPECT_THAT(mixer.watch(0ms), IsEmpty());
    play();
    EXPECT_THAT(mixer.watch(100ms), ElementsAre(anna));

    EXPECT_TRUE(hear(4));
    mixer.watch(200ms);
    hear(4);
    // The same packet again brings no sound. At 300 ms after the earlier look the talker still
    // counts, at 400 ms no longer.
    EXPECT_THAT(mixer.watch(500ms), IsEmpty());
    EXPECT_THAT(mixer.talkers("a"), ElementsAre(7));
    EXPECT_THAT(mixer.watch(600ms), ElementsAre(anna));
    EXPECT_EQ(play(), 2); // not kept for the next sentence

    mixer.watch(60s);
    // The talker stopped at 600 ms, so only 59.4 seconds have gone by here and 60.4 at the next
    // look.
    EXPECT_FALSE(mixer.is_idle());
    EXPECT_THAT(mixer.watch(61s), IsEmpty());
    EXPECT_TRUE(mixer.is_idle());
}

TEST_F(Mixing, AServerThatInventsTalkersSilencesNoOtherServer)
{
    int made = 0;
    for (std::uint16_t client = 0; client < 1100; ++client)
        made += mixer.push({client, "hostile"}, {});
    // Talkers beyond 1024 are turned away, and the limit doesn't touch the other connection below.
    EXPECT_EQ(made, 1024);
    hear_all(0, 5);
    EXPECT_EQ(play(1), 1);
}

TEST_F(Mixing, SixteenSoundsPlayWhateverTheVolume)
{
    mixer.adjust([](MixSettings& mix) { mix.volume = 0; });
    mixer.play_sound(std::make_shared<Sound>(Samples(500, 0.5f), 1));
    for (int more = 0; more < 16; ++more)
        mixer.play_sound(std::make_shared<Sound>(Samples(500, 0.01f), 2));
    EXPECT_EQ(play(), 2);
    // Sixteen times 0.01 * 2 is 0.32. The loud first sound would add 0.5, so the seventeenth has
    // pushed it out. The master volume of 0 plays no part.
    EXPECT_NEAR(right[499], 0.32, 1e-6);
    EXPECT_EQ(right[500], 0);
}

TEST_F(Mixing, TheClippedMixFeedsTheEchoReferenceAndTheRecording)
{
    const auto recording = std::make_shared<Recording>();
    mixer.play_sound(std::make_shared<Sound>(Samples(2 * block_size, 1), 1));
    // This block is played before anything listens, so the reference and the recording must begin
    // with the second.
    play(1);
    mixer.adjust([&](MixSettings& mix) { mix = {.feeds_echo_reference = true, .recording = recording}; });
    play(1);
    Samples room(frame_size);
    EXPECT_THAT(mixer.echo_reference.played.read(room), testing::ElementsAreArray(&left[block_size], block_size));

    recording->microphone.feed(Samples(frame_size, 0.5f));
    recording->finish();
    const Samples file = dsp::decode_wav(recording->wav).value();
    ASSERT_EQ(file.size(), frame_size);
    // Playback at 1 and the microphone at 0.5 would make 1.5 and are cut to the largest 16-bit
    // value. From the next block on only the microphone is left: 0.5 * 32767 is 16383.5, and the
    // fraction is dropped.
    EXPECT_EQ(file[block_size - 1], 32767 / 32768.f);
    EXPECT_EQ(file[block_size], 16383 / 32768.f);
}

TEST_F(Mixing, ADeviceGetsItsOwnRateInPortionsOfAnySize)
{
    mixer.play_sound(std::make_shared<Sound>(tone(48000), 1));
    Playback playback(mixer, {SampleFormat::F32, 1, 44100});
    Samples played(44000);
    for (std::size_t at = 0, portion = 1; at < played.size(); at += portion) {
        // Goes through 7, 49, 343, 375 and so on. 1013 is prime, so the remainder never becomes 0
        // and the loop moves on.
        portion = std::min(portion * 7 % 1013, played.size() - at);
        playback.fill(std::as_writable_bytes(std::span(played).subspan(at, portion)), 0);
    }
    // The tone is made for 48,000 samples a second and read at 44,100. The result lags by one
    // sample of the mixer's rate.
    for (std::size_t at = 2; at < played.size(); ++at)
        ASSERT_NEAR(played[at], 0.4 * std::sin(2 * std::numbers::pi * 500 * (at / 44100. - 1 / 48000.)), 0.001) << at;
}

TEST(Recording, WhatIsSaidAfterTheMicrophoneWasAwayKeepsItsPlace)
{
    Recording recording;
    auto pass = [&](int frames, float voice) {
        for (; frames > 0; --frames) {
            // Playback is fed with silence, so the first sample that isn't 0 comes from the
            // microphone.
            recording.playback.feed(Samples(frame_size));
            if (voice > 0)
                recording.microphone.feed(Samples(frame_size, voice));
            recording.collect();
        }
    };
    pass(100, 0);
    pass(10, 0.5f);
    recording.finish();
    const Samples voice = dsp::decode_wav(recording.wav).value();
    const auto begin = std::ranges::find_if(voice, [](float sample) { return sample != 0; }) - voice.begin();
    // Two seconds without a microphone must not be left out. Thirteen frames, 260 ms, are allowed
    // either way.
    EXPECT_NEAR(double(begin), 100 * frame_size, 13 * frame_size);
}

// Mostly for the thread sanitizer.
TEST_F(Mixing, PacketsPlaybackAndTheCoreMeetWithoutHarm)
{
    std::atomic<int> sounding = 0;
    auto transport = [&](std::stop_token stop, std::string connection) {
        for (std::uint16_t id = 0; !stop.stop_requested(); ++id) {
            // Now and then a burst ends or a packet is rubbish, so those ways through the mixer
            // run beside the others too.
            const Packet& packet = id % 97 == 0 ? Packet() : id % 13 == 0 ? Packet(40, 0xFF) : speech[id % 16];
            mixer.push({std::uint16_t(id % 3), connection}, {.voice_id = id, .codec = 4, .payload = packet});
        }
    };
    // The threads are declared after all they use, so they are stopped and joined before it goes
    // away.
    const std::jthread one(transport, "a"), other(transport, "b"), speakers([&](std::stop_token stop) {
        for (dsp::Block block_left, block_right; !stop.stop_requested(); sounding += peak(block_left) > 0) {
            mixer.render_block(block_left, block_right);
            ASSERT_LE(peak(block_left), 1);
        }
    });
    // This time is counted up and not read from a clock. The loop needs both 20 such seconds and
    // 300 blocks with sound, so the player has surely had its turn.
    for (Loop::Time now{}; sounding < 300 || now < 20s; now += 100ms) {
        mixer.watch(now);
        mixer.adjust([&](MixSettings& mix) { mix.clients[{1, "a"}].latency_ms = now.count() % 700; });
        if (now % 3s == 0s)
            mixer.drop("b");
    }
}

} // namespace
} // namespace orvane_yorn::tests
