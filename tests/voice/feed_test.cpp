/*
 * Writes pieces to a feed and takes blocks from it in step, to measure how late a loud piece is
 * heard before and after stalls.
 */
#include "voice/feed.hpp"

#include <gtest/gtest.h>

using namespace orvane_yorn::voice;

TEST(Feed, CatchesUpWithItsPictureAfterAStall)
{
    Feed feed("a");
    int block = 0;
    // Pieces of 20 ms come every 20 ms. Answers how many blocks later one is heard.
    auto delay_of = [&](float loudness) {
        // A piece holds two blocks of stereo, so one is due at every second block. Only the first
        // is loud. At loudness 0 nothing can pass the threshold, and the call runs for about a
        // second.
        for (int from = block, sent = -1;; ++block) {
            const bool is_due = block % 2 == 0;
            if (is_due)
                feed.write(std::vector<float>(4 * dsp::block_size, sent < 0 ? loudness : 0));
            if (is_due && sent < 0)
                sent = block;
            dsp::Block left{}, right{};
            feed.add_to(left, right, 1);
            if (left.back() > loudness / 2 || block > from + 100)
                return block - sent;
        }
    };
    EXPECT_LE(delay_of(1), 4);
    auto stall = [&] {
        for (int lost = 0; lost < 12; ++lost) {
            dsp::Block left{}, right{};
            feed.add_to(left, right, 1); // it runs dry
        }
        // All that was missed, 12 blocks of 10 ms, comes at once and would stay as delay unless
        // the feed caught up.
        feed.write(std::vector<float>(12 * 2 * dsp::block_size));
    };
    for (int count = 0; count < 8; ++count, delay_of(1))
        stall();
    for (int second = 0; second < 100; ++second)
        delay_of(0); // which is never heard
    EXPECT_LE(delay_of(1), 5);
    stall();
    EXPECT_LE(delay_of(1), 8);
}
