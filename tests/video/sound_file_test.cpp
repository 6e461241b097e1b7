/*
 * Has sox make a second of sound, reads it back as samples, and checks that files of other kinds
 * give nothing.
 */
#include "support/files.hpp"
#include "video/sound_file.hpp"

#include <gtest/gtest.h>

using namespace orvane_yorn;

TEST(SoundFile, is_read_when_it_is_ogg_and_only_as_far_as_wanted)
{
    const tests::TempFolder folder;
    const std::string ogg = folder.path / "ring.ogg", other = folder.path / "other.ogg";
    ASSERT_EQ(std::system(("sox -n -r 44100 " + ogg + " synth 1 sine 440 vol 0.1").c_str()), 0);
    tests::put_file(other, "no sound");
    const auto samples = video::read_compressed_sound(ogg, 48000 * 2);
    ASSERT_TRUE(samples);
    // One second at 44,100 comes back as about 48,000 samples, so it is resampled on the way and
    // may differ by a few.
    EXPECT_NEAR(double(samples->size()), 48000, 100);
    EXPECT_NEAR(std::ranges::max(*samples), 0.1, 0.02);
    // The second argument is a limit in samples: half a second is taken of the one there is.
    EXPECT_EQ(video::read_compressed_sound(ogg, 24000)->size(), 24000u);
    EXPECT_FALSE(video::read_compressed_sound(other, 48000));
    // A playlist that begins like a sound leads nowhere.
    tests::put_file(other, std::string("ID3\3\0\0\0\0\0\0", 10) + "#EXTM3U\n#EXTINF:1,\nhttp://127.0.0.1:1/a.ts\n");
    EXPECT_FALSE(video::read_compressed_sound(other, 48000));
}
