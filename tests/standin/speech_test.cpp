/*
 * Plays a spoken sentence from a simulated person to a connected client, checks the pace of the
 * frames and the empty one at the end, then decodes them to prove that they can be heard.
 */
#include "standin/speech.hpp"
#include "support/loop.hpp"

#include <gtest/gtest.h>
#include <opus.h>

namespace orvane_yorn::standin {
namespace {

TEST(Speech, IsAudibleOpusAtFiftyFramesASecondAndEndsItsBurst)
{
    tests::TestLoop loop;
    loop->advance(0s);
    World world;
    Recording heard;
    auto play = [&](const protocol::VoiceFrame& it) { heard.emplace_back(it.payload.begin(), it.payload.end()); };
    world.take(world.arrive({"key", [](std::string) {}, play}), "clientinit client_nickname=Bob");
    const Recording sentence = speak("slt", "Good evening.");
    Mouths mouths(world);
    mouths.begin(world.add_person("Ann"), {sentence});
    // One round more than there are frames, for the empty one. Nothing may come at 19 ms; the last
    // millisecond makes the next frame due.
    for (std::size_t frames = 1; frames <= sentence.size() + 1; ++frames) {
        loop.settle();
        ASSERT_EQ(heard.size(), frames);
        loop->advance(19ms);
        loop.settle();
        ASSERT_EQ(heard.size(), frames);
        loop->advance(1ms);
    }
    EXPECT_TRUE(heard.back().empty());

    const std::unique_ptr<OpusDecoder, decltype(&opus_decoder_destroy)> decoder(opus_decoder_create(48000, 1, nullptr),
                                                                                opus_decoder_destroy);
    float loudest = 0;
    // Leaves out the empty end frame, which holds no audio. The decoder runs at 48000 Hz, so 20 ms
    // are 960 samples, whatever rate was encoded.
    for (const auto& frame : std::span(heard).first(sentence.size())) {
        std::array<float, 960> samples;
        ASSERT_EQ(opus_decode_float(decoder.get(), frame.data(), frame.size(), samples.data(), samples.size(), 0), 960);
        loudest = std::max(loudest, std::ranges::max(samples));
    }
    EXPECT_GT(loudest, 0.1);
}

} // namespace
} // namespace orvane_yorn::standin
