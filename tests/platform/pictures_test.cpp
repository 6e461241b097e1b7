#include "platform/picture_kind.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace orvane_yorn::tests {
namespace {

using namespace std::string_literals;

std::string told(std::string_view bytes)
{
    const auto kind = platform::kind_of_picture(bytes);
    return kind
        ? fmt::format("{} {}x{}{}", kind->media_type, kind->width, kind->height, kind->is_animated ? ", moving" : "")
        : "";
}

TEST(PictureKinds, TellTheSizeBeforeAnythingIsUnpacked)
{
    const std::string png = "\x89PNG\r\n\x1a\n\0\0\0\x0dIHDR\0\0\x59\xd8\0\0\x01\x02"s;
    const std::string gif = "GIF89a\x10\0\x20\0\x80\0\0"s + "RGBRGB"s;
    const std::string comment = "!\xfe\x03"s + "a,b"s + "\0"s;
    const std::string jpeg = "\xff\xd8\xff\xe0\0\x08"s + "\xff\xc0\0\0\0\0"s;
    const std::string frame = "\0\x0b\x08\x01\x02\x03\x04"s;
    std::string many_scans;
    for (int scan = 0; scan < 100; ++scan)
        many_scans += "\xff\xda\0\x02"s;
    const std::string riff = "RIFF\x30\0\0\0WEBP"s;
    const std::pair<std::string, const char*> cases[] = {
        {png, "image/png 23000x258"},
        {png + "\x08\x06\0\0\0abcd\0\0\0\x04tEXtIDATabcd\0\0\0\x08"s + "acTL", "image/png 23000x258, moving"},
        {png + "\x08\x06\0\0\0abcd\0\0\0\x08IDATacTL"s, "image/png 23000x258"},
        {gif + ";", "image/gif 16x32"},
        // The second frame is larger than all that came before.
        {gif + comment + ",\0\0\0\0\x01\0\x01\0\0\x02\x01x\0"s + ",\0\x01\0\0\0\x20\x40\0\0\x02\x01x\0;"s,
         "image/gif 8448x64, moving"},
        {jpeg + "\xff\xff\xc2" + frame, "image/jpeg 772x258"}, // what lies in the first part is no frame
        {jpeg + "\xff\xc2" + frame + many_scans, ""},
        {riff + "VP8 \x20\0\0\0abc\x9d\x01\x2a\x01\x42\x02\0"s, "image/webp 513x2"},
        {riff + "VP8L\x20\0\0\0\x2f\x0f\x40\0\0"s, "image/webp 16x2"},
        {riff + "VP8X\x0a\0\0\0\0\0\0\0\xff\xff\0\x01\0\0"s, "image/webp 65536x2"},
        {riff + "VP8X\x0a\0\0\0\x02\0\0\0\xff\xff\0\x01\0\0"s, "image/webp 65536x2, moving"},
        {jpeg + "\xff\xda" + frame, ""},
        {jpeg + "\xff\xd0\0\x02\xff\xc0" + frame, ""},
        {"\x89PNG\r\n\x1a\n", ""},
        {"GIF8", ""},
        {"\xff\xd8\xff", ""},
        {"BM and so on", ""},
        {"<svg width='4' height='4'/>", ""},
        {"", ""}};
    for (const auto& [bytes, expected] : cases)
        EXPECT_EQ(told(bytes), expected);
}

} // namespace
} // namespace orvane_yorn::tests
