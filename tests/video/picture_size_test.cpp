/*
 * Checks that a picture's size can be had from the first bytes of a VP8 frame or from H.264
 * parameter sets, and which sizes are refused as too large.
 */
#include "base/text.hpp"
#include "video/picture_size.hpp"

#include <gtest/gtest.h>
#include <string>

namespace orvane_yorn::tests {
namespace {

using namespace std::string_literals;
using namespace video;

TEST(PictureSizes, AreReadBeforeAnythingIsDecoded)
{
    // The suffix s keeps the zero bytes, at which a plain literal would end.
    EXPECT_EQ(vp8_size("\x10\0\0\x9d\x01\x2a\xf8\x6a\x02\x40 and so on"s), PictureSize(11'000, 2));
    // Only the lowest bit of the first byte differs. VP8 sets it on frames that aren't key frames,
    // and those carry no size.
    EXPECT_EQ(vp8_size("\x11\0\0\x9d\x01\x2a\xf8\x6a\x02\x40"s), PictureSize());
    EXPECT_EQ(vp8_size("\x10"), PictureSize());

    // As encoders write them, in whole blocks.
    const std::pair<const char*, PictureSize> written[] = {
        {"0142c01effe1000f6742c01e8c8d405017fcb00f08846a01000468ce3c80", {640, 368}},
        {"0142c028ffe100106742c0288c8d403c0113f2c03c2211a801000468ce3c80", {1920, 1088}},
        {"01640028ffe1001b67640028acd940780227e5c044000003000400000300f03c60c65801000468ebecb2", {1920, 1088}}};
    for (const auto& [sets, size] : written)
        EXPECT_EQ(h264_size(from_hex(sets).value()), size) << sets;
    EXPECT_EQ(h264_size(""), PictureSize());
    // A small set in front doesn't hide a vast one: 16384x16384, written by hand.
    EXPECT_EQ(h264_size(from_hex("0142c01effe2000f6742c01e8c8d405017fcb00f08846a000b6742c03356800400002006").value()),
              PictureSize(16'384, 16'384));

    for (const PictureSize& fits : {PictureSize(4096, 2304), PictureSize(2304, 4096), PictureSize(5120, 1440)})
        EXPECT_FALSE(is_too_large(fits));
    // The first two have only 131,088 pixels and fail by their long side. The last has sides that
    // fit but one row more than 4096x2304, which passes above.
    for (const PictureSize& vast : {PictureSize(8193, 16), PictureSize(16, 8193), PictureSize(4096, 2305)})
        EXPECT_TRUE(is_too_large(vast));
}

} // namespace
} // namespace orvane_yorn::tests
