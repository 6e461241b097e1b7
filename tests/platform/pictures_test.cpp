/*
 * Feeds pictures and drawings, many of them put together by hand, to the readers and checks what
 * they write anew. Small builders make PNG chunks, GIF frames and WebP frames, so that a test can
 * join them in forms that an encoder would not produce. The result goes through told, which sums
 * it up in a short line, or holds, which looks for bytes that should be gone. Other tests cover
 * SVG, input that is no picture, and scaling.
 */
#include "platform/pictures.hpp"
#include "protocol/hash.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <webp/encode.h>

namespace orvane_yorn::tests {
namespace {

using namespace std::string_literals;
using platform::Frames;

std::string big(std::uint32_t number)
{
    // The highest byte comes first, as PNG wants it: 16 becomes 0, 0, 0, 16.
    return {char(number >> 24), char(number >> 16), char(number >> 8), char(number)};
}

std::string chunk(const std::string& name, const std::string& body)
{
    // The length counts the body alone, while the checksum covers name and body.
    return big(std::uint32_t(body.size())) + name + body + big(protocol::crc32(name + body));
}

// Without a quality the picture is a PNG, with one a JPEG.
std::string filled(int width, int height, std::optional<int> quality = {})
{
    const Ref<GdkPixbuf> picture(gdk_pixbuf_new(GDK_COLORSPACE_RGB, false, 8, width, height));
    gdk_pixbuf_fill(picture, 0x336699ff);
    return platform::encode_picture(picture, quality);
}

const std::string red_webp =
    "RIFF\x3c\0\0\0WEBPVP8 \x30\0\0\0\xd0\1\0\x9d\1\x2a\x08\0\x08\0\2\0\x34\x25\xa0\2\x74\xba\1"
    "\xf8\0\3\xb0\0\xfe\xf0\xc4\x0b\xff\x20\xb9\x61\x75\xc8\xd7\xff\x20\x3f\xe4\7\xfc\x80\xff"
    "\xf8\xf2\0\0\0"s;
// The screen has 16 by 32 dots, the first frame 1.
const std::string gif = "GIF89a\x10\0\x20\0\x80\0\0RGBRGB"s, dot = ",\0\0\0\0\1\0\1\0\0\2\2\x44\1\0"s;

// Gives type, size and number of frames, or an empty string when the picture is refused. It also
// reads the result a second time: what has been written anew once must come through unchanged.
// substr(6) cuts off "image/".
std::string told(std::string_view bytes, Frames wanted = Frames::All)
{
    const auto picture = platform::read_picture(bytes, wanted);
    if (!picture)
        return "";
    const auto again = platform::read_picture(picture->bytes);
    EXPECT_TRUE(again && again->bytes == picture->bytes);
    return fmt::format("{} {}x{}{}", picture->media_type.substr(6), picture->width, picture->height,
                       picture->frames > 1 ? fmt::format(" {} frames", picture->frames) : "");
}

bool holds(std::string_view bytes, std::string_view piece)
{
    // A refused picture gives false as well, so a false alone doesn't show that the picture was
    // accepted.
    const auto picture = platform::read_picture(bytes);
    return picture && picture->bytes.contains(piece);
}

TEST(Pictures, OfOthersAreWrittenAnewFromWhatIsUnderstood)
{
    // The first 33 bytes are the 8 of the signature and the 25 of the IHDR chunk: length 4, name
    // 4, body 13, checksum 4.
    const std::string png = platform::read_picture(filled(16, 16))->bytes, head = png.substr(0, 33),
                      data = png.substr(33);
    const std::string place = big(16) + big(16) + big(0) + big(0) + "\0\1\0\x0a\0\0"s;
    // Frames share one count of sequence numbers: 0 and 1 for the two fcTL chunks, 2 for the fdAT.
    const std::string second = chunk("fcTL", big(1) + place) + chunk("fdAT", big(2) + "packed");
    auto moving = [&](std::uint32_t announced) {
        // The last 12 bytes of data are the empty IEND chunk. It is cut off and put back behind
        // the second frame.
        return head + chunk("acTL", big(announced) + big(0)) + chunk("fcTL", big(0) + place)
            + data.substr(0, data.size() - 12) + second + chunk("IEND", "");
    };
    EXPECT_EQ(told(png), "png 16x16");
    EXPECT_EQ(platform::read_picture(png)->bytes, png);
    // Two billion frames are announced and none follows, so this is a still picture and the
    // announcement is dropped.
    EXPECT_EQ(told(head + chunk("acTL", big(2'000'000'000) + big(0)) + data), "png 16x16");
    EXPECT_FALSE(holds(head + chunk("acTL", big(2'000'000'000) + big(0)) + data, "acTL"));
    EXPECT_EQ(told(moving(2)), "png 16x16 2 frames");
    // The number of frames is counted and not taken over: the two billion become 2.
    EXPECT_EQ(platform::read_picture(moving(2'000'000'000))->bytes, moving(2));
    EXPECT_EQ(told(moving(2), Frames::First), "png 16x16");
    EXPECT_FALSE(holds(head + chunk("zTXt", "packed") + data, "zTXt"));

    EXPECT_EQ(told(gif + dot + ";"), "gif 16x32");
    // The second frame starts at 256 and is 16416 wide, which is more than the screen of 16. The
    // width grows to hold it: 256 + 16416 = 16672.
    EXPECT_EQ(told(gif + "!\xfe\3a,b\0"s + dot + ",\0\1\0\0\x20\x40\1\0\0\2\1x\0;"s), "gif 16672x32 2 frames");
    EXPECT_EQ(told(gif + dot + dot + ";", Frames::First), "gif 16x32");
    // A block that says it is empty, where readers take four bytes all the same.
    const std::string hidden = ",\0\0\0\0\x80\x3e\x80\x3e\0\2\1x\0"s;
    EXPECT_EQ(told(gif + dot + "!\xf9\0!\xfe"s + char(hidden.size()) + hidden + "\0;"s), "gif 16x32");
    // A reader that lost its place would take the hidden bytes for a frame of their own, so they
    // must not survive.
    EXPECT_FALSE(holds(gif + dot + "!\xf9\0!\xfe"s + char(hidden.size()) + hidden + "\0;"s, hidden));

    const std::string jpeg = filled(32, 16, 90);
    EXPECT_EQ(told(jpeg), "jpeg 32x16");
    EXPECT_EQ(platform::read_picture(jpeg + "and a film")->bytes, jpeg);
    const std::string notes = "Exif\0\0II*\0\x08\0\0\0\2\0\x12\1\3\0\1\0\0\0\6\0\0\0\x25\x88\4\0\1\0\0\0home"s;
    // The length of a JPEG segment includes its own two bytes, hence the + 2. The first two bytes
    // of jpeg are left out, since the start marker already stands at the front.
    const std::string noted = "\xff\xd8\xff\xe1\0"s + char(notes.size() + 2) + notes + jpeg.substr(2);
    const Ref<GdkPixbuf> turned = platform::decode_picture(*platform::read_picture(noted), 100).value();
    // The notes say that the picture is turned, so 32 by 16 becomes 16 by 32. This has to survive
    // although the notes themselves are dropped.
    EXPECT_EQ(std::pair(gdk_pixbuf_get_width(turned), gdk_pixbuf_get_height(turned)), std::pair(16, 32));
    EXPECT_FALSE(holds(noted, "home"));
    std::string many_scans;
    for (int scan = 0; scan < 100; ++scan)
        many_scans += "\xff\xda\0\2"s;
    // A small file with a hundred more scans would cost a decoder much work, and is refused as a
    // whole.
    EXPECT_EQ(told(jpeg.substr(0, jpeg.size() - 2) + many_scans), "");

    const std::string head_of_webp = red_webp.substr(0, 12), frame = red_webp.substr(12);
    // WebP stores sizes less one: a 7 means 8. The frame holds 8 by 8 dots, so webp_frame(9),
    // which claims a width of 10, is refused below, and so is screen(3), whose height of 4 can't
    // hold it.
    auto screen = [](char height) { return "VP8X\x0a\0\0\0\2\0\0\0\7\0\0"s + height + "\0\0"s; };
    auto webp_frame = [&](char width) {
        return "ANMF"s + char(16 + frame.size()) + "\0\0\0\0\0\0\0\0\0"s + width + "\0\0\7\0\0\x64\0\0\0"s + frame;
    };
    EXPECT_EQ(told(red_webp), "webp 8x8");
    EXPECT_EQ(platform::read_picture(red_webp + "EXIF\4\0\0\0home"s)->bytes, red_webp);
    EXPECT_EQ(told(head_of_webp + screen(7) + webp_frame(7) + webp_frame(7)), "webp 8x8 2 frames");
    EXPECT_EQ(told(head_of_webp + screen(7) + webp_frame(7) + webp_frame(7), Frames::First), "webp 8x8");
    EXPECT_EQ(told(head_of_webp + screen(7) + webp_frame(9)), "");
    EXPECT_EQ(told(head_of_webp + screen(3) + webp_frame(7)), "");
}

TEST(Pictures, DrawingsKeepOnlyWhatIsDrawnHere)
{
    // Each pair is the input and what must remain of it. Properties in a style become attributes,
    // handlers and filters go, and so do elements that draw from elsewhere. A url may only point
    // into the drawing itself; "u\72l" is an escaped spelling of url and is treated as one. An
    // empty result means that the whole drawing is refused.
    const std::pair<std::string, std::string> cases[] = {
        {R"~(<?xml version="1.0"?><!-- x --><svg viewBox="0 0 9 9"><g style="fill: url(#a); filter:url(#b)" onload="x">
<path d="M1 1"/></g></svg>)~",
         R"~(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><g fill="url(#a)">
<path d="M1 1"></path></g></svg>)~"},
        {R"~(<svg><image href="data:image/png;base64,AAAA"/><use href="#a"/><style>a{}</style><text>a&lt;</text></svg>)~",
         R"~(<svg xmlns="http://www.w3.org/2000/svg"><text>a&lt;</text></svg>)~"},
        {R"~(<svg fill="url(#a) url(http://a/)" stroke="u\72l(x)"></svg>)~",
         R"~(<svg xmlns="http://www.w3.org/2000/svg"></svg>)~"},
        {"<svg><g></svg>", ""},
        {"<html><svg/></html>", ""}};
    for (const auto& [bytes, expected] : cases) {
        const auto drawing = platform::read_drawing(bytes);
        EXPECT_EQ(drawing ? drawing->bytes : "", expected);
    }
}

TEST(Pictures, OfOtherKindsAndWithoutASizeAreNone)
{
    // Among these are a PNG of width 0, GIFs without a frame, and an SVG, which read_picture
    // doesn't take.
    for (const std::string& bytes :
         {""s, "\x89PNG\r\n\x1a\n"s,
          "\x89PNG\r\n\x1a\n"s + chunk("IHDR", big(0) + big(1) + "\x08\2\0\0\0"s) + chunk("IDAT", "x"), gif, gif + ";",
          "GIF8"s, "\xff\xd8\xff"s, "\xff\xd8\xff\xda\0\2"s, "RIFF\4\0\0\0WEBP"s, "BM and so on"s,
          "<svg width='4' height='4'/>"s})
        EXPECT_EQ(told(bytes), "");
}

TEST(Pictures, AreMadeToFitWhileTheyAreRead)
{
    const std::string rows(3000 * 1500 * 3, '\x99');
    std::uint8_t* packed = nullptr;
    const std::size_t size =
        WebPEncodeRGB(reinterpret_cast<const std::uint8_t*>(rows.data()), 3000, 1500, 3000 * 3, 80, &packed);
    const std::string webp(reinterpret_cast<const char*>(packed), size);
    // The string above has its own copy, so the encoder's memory can go.
    WebPFree(packed);
    for (const std::string& bytes : {filled(3000, 1500), filled(3000, 1500, 90), webp}) {
        const Ref<GdkPixbuf> small = platform::decode_picture(*platform::read_picture(bytes), 300).value();
        EXPECT_EQ(std::pair(gdk_pixbuf_get_width(small), gdk_pixbuf_get_height(small)), std::pair(300, 150));
        // Index 2 is the blue part of the first dot. It is 0x99 in the colour of filled as well as
        // in the grey rows, so one check fits all three files.
        EXPECT_EQ(gdk_pixbuf_get_pixels(small)[2], 0x99);
    }
}

} // namespace
} // namespace orvane_yorn::tests
