/*
 * Gives a curtain a mask and a backdrop through the same call, draws it behind an all-red picture
 * and looks at one pixel on the person and one beside them.
 */
#include "video/picture.hpp"

#include <gtest/gtest.h>

namespace orvane_yorn::tests {
namespace {

using namespace video;

Sample painted(std::uint32_t colour)
{
    const std::string pixels = [colour] {
        std::string all;
        for (int at = 0; at < 96 * 54; ++at)
            all.append(reinterpret_cast<const char*>(&colour), 4);
        return all;
    }();
    g_autoptr(GstCaps) caps = gst_caps_from_string("video/x-raw,format=BGRx,width=96,height=54,framerate=30/1");
    g_autoptr(GstBuffer) buffer = gst_buffer_new_memdup(pixels.data(), pixels.size());
    g_autoptr(GstSample) sample = gst_sample_new(buffer, caps, nullptr, nullptr);
    return fitted(sample, 96, 54);
}

// How red and how blue it is there.
std::pair<int, int> colour_at(const Preview& picture, int x)
{
    // Row 27 is about the middle of 54. The shift leaves 1 for a byte of 128 or more, so blurring
    // and converting may change a colour a little.
    const char* pixel = &picture.rgba[4 * (27 * 96 + x)];
    return {std::uint8_t(pixel[0]) >> 7, std::uint8_t(pixel[2]) >> 7};
}

TEST(Curtain, HidesAllButThePerson)
{
    gst_init(nullptr, nullptr);
    const Sample red = painted(0xff0000);
    Curtain curtain;
    // Neither 144 nor 576 bytes long, so it must leave no trace in what is drawn later.
    curtain.take(16, 9, "too short");
    std::string person, blue;
    // The mask has one byte a pixel, the backdrop four. Of the 96 columns drawn, x = 16 falls in
    // mask column 2, on the person, and x = 80 in column 13, beside them.
    for (int at = 0; at < 16 * 9; ++at) {
        person += at % 16 < 8 ? '\xff' : '\0';
        blue += std::string("\0\0\xff\xff", 4);
    }
    curtain.take(16, 9, person);
    const Preview blurred = preview_of(curtain.drawn_behind(red), 96, 54);
    EXPECT_EQ(colour_at(blurred, 80), std::pair(1, 0));
    curtain.take(16, 9, blue);
    const Preview covered = preview_of(curtain.drawn_behind(red), 96, 54);
    EXPECT_EQ(colour_at(covered, 16), std::pair(1, 0));
    EXPECT_EQ(colour_at(covered, 80), std::pair(0, 1));

    // Whoever was there a while ago may have left.
    Curtain late(0s);
    late.take(16, 9, blue);
    late.take(16, 9, person);
    EXPECT_EQ(colour_at(preview_of(late.drawn_behind(red), 96, 54), 16), std::pair(0, 1));
}

} // namespace
} // namespace orvane_yorn::tests
