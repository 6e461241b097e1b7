/*
 * Writes a WebP anew from its chunks. read_webp looks at the first one: without a moving VP8X it
 * starts over with read_still, otherwise it checks each ANMF against the screen with moving_frame.
 * Both rely on Still, which finds the first picture in a row of chunks, and on write, canvas and
 * whole for the headers around it.
 */
#include "platform/picture_formats/formats.hpp"

namespace orvane_yorn::platform {
namespace {

using namespace std::string_literals;
using namespace std::string_view_literals;

constexpr char has_alpha = 0x10, is_moving = 0x02;

// Name and body are read in the order of their declaration. A body that the file cuts off is
// shorter than its stated size, and write later states the real one.
struct Chunk {
    std::string_view name, body;

    // NAME SIZE BODY, and a byte more behind an odd size
    explicit Chunk(Source& source)
        : name(source.take(4))
        , body(source.take(little(source.take(4))))
    {
        source.take(body.size() % 2);
    }
};

void write(std::string& file, std::string_view name, std::string_view body)
{
    // The size leaves out the filling byte: a body of 5 says 5 and takes 6.
    file.append(name).append(as_little(std::uint32_t(body.size()), 4)).append(body).append(body.size() % 2, '\0');
}

// A width of 0 means that no picture was recognised.
struct Size {
    std::uint32_t width = 0, height = 0;
};

// As the packed picture itself says, which is what its decoder goes by.
Size size_of(const Chunk& chunk)
{
    const std::string_view body = chunk.body;
    // The lowest bit is 0 for a key frame, and only those carry the three fixed bytes and a size.
    // The upper two bits of each side are for scaling and are masked away.
    if (chunk.name == "VP8 " && body.size() > 10 && (body[0] & 1) == 0 && body.substr(3, 3) == "\x9d\x01\x2a")
        return {little(body.substr(6, 2)) & 0x3fff, little(body.substr(8, 2)) & 0x3fff};
    if (chunk.name == "VP8L" && body.size() > 5 && body[0] == 0x2f) {
        // Both sides are packed in 14 bits each, less one, so the width is at least 1 here.
        const std::uint32_t both = little(body.substr(1, 4));
        return {(both & 0x3fff) + 1, (both >> 14 & 0x3fff) + 1};
    }
    return {};
}

// One picture, and before it how much shines through, unless the picture knows that itself.
struct Still {
    std::string_view alpha;
    std::string chunks;
    Size size;

    explicit Still(Source source)
    {
        while (!source.rest.empty() && chunks.empty()) {
            const Chunk chunk(source);
            if (chunk.name == "ALPH" && !chunk.body.empty())
                alpha = chunk.body;
            // Any other chunk, ALPH included, has no size and is passed over. The first with a
            // size ends the loop.
            if (size = size_of(chunk); size.width == 0)
                continue;
            if (chunk.name == "VP8L")
                alpha = {};
            if (!alpha.empty())
                write(chunks, "ALPH", alpha);
            write(chunks, chunk.name, chunk.body);
        }
    }
};

std::string canvas(char flags, std::uint32_t width, std::uint32_t height)
{
    std::string file;
    // Sides are stored less one in three bytes, and a width of 0 would wrap round; read_still
    // turns that away first. Flags, three empty bytes and two sides make the 10 bytes that
    // read_webp asks for.
    write(file, "VP8X", flags + "\0\0\0"s + as_little(width - 1, 3) + as_little(height - 1, 3));
    return file;
}

// X/2 Y/2 WIDTH-1 HEIGHT-1 DURATION, three bytes each, and FLAGS; then a picture.
std::string moving_frame(std::string_view body, Size screen)
{
    constexpr std::size_t head = 16;
    auto number = [&](std::size_t at) { return little(body.substr(at, 3)); };
    if (body.size() <= head)
        return {};
    const Still still({body.substr(head)});
    const auto [width, height] = still.size;
    // What the frame claims has to match what its picture says. X is stored halved: 5 with a width
    // of 90 needs a screen of 100. An unrecognised picture has width 0, which never equals a
    // stored width plus one.
    const bool fits = width == number(6) + 1 && height == number(9) + 1 && number(0) * 2 + width <= screen.width
        && number(3) * 2 + height <= screen.height;
    return fits ? std::string(body.substr(0, head)) + still.chunks : "";
}

std::string whole(std::string_view chunks)
{
    // "WEBP" counts, the eight bytes before it don't: 100 bytes of chunks say 104 in a file of
    // 112.
    return "RIFF" + as_little(std::uint32_t(chunks.size() + 4), 4) + "WEBP" + std::string(chunks);
}

std::optional<Picture> read_still(Source source)
{
    const Still still(source);
    const auto [width, height] = still.size;
    if (width == 0)
        return {};
    // Only a separate ALPH needs a VP8X before it; other pictures begin the file themselves.
    const std::string head = still.alpha.empty() ? "" : canvas(has_alpha, width, height);
    return Picture{"image/webp", width, height, 1, whole(head + still.chunks)};
}

} // namespace

std::optional<Picture> read_webp(std::string_view bytes, Frames wanted)
{
    if (!bytes.starts_with("RIFF") || bytes.size() < 20 || bytes.substr(8, 4) != "WEBP")
        return {};
    Source source{bytes.substr(12)};
    // Kept because reading the head moves the source on, and read_still has to see that chunk too
    // when it is the picture.
    const std::string_view first = source.rest;
    const Chunk head(source);
    if (head.name != "VP8X" || head.body.size() != 10 || (head.body[0] & is_moving) == 0)
        return read_still({first});
    const Size screen{little(head.body.substr(4, 3)) + 1, little(head.body.substr(7, 3)) + 1};
    // Other flags announce chunks that aren't copied, so they are dropped as well.
    std::string chunks = canvas(is_moving | (head.body[0] & has_alpha), screen.width, screen.height);
    std::string_view background_and_loops = "\0\0\0\0\0\0"sv; // for ever
    std::size_t frames = 0;
    while (!source.rest.empty()) {
        const Chunk chunk(source);
        if (chunk.name == "ANIM" && chunk.body.size() == 6)
            background_and_loops = chunk.body;
        if (chunk.name != "ANMF")
            continue;
        const std::string frame = moving_frame(chunk.body, screen);
        if (frame.empty())
            return {};
        // Skips the 16 bytes of the frame's head, so the result has the size of the frame and not
        // of the screen.
        if (wanted == Frames::First)
            return read_still({chunk.body.substr(16)});
        // ANIM has to come before the first frame, so one that the file brings later has no
        // effect.
        if (++frames == 1)
            write(chunks, "ANIM", background_and_loops);
        write(chunks, "ANMF", frame);
    }
    return frames > 0 ? std::optional(Picture{"image/webp", screen.width, screen.height, frames, whole(chunks)})
                      : std::nullopt;
}

} // namespace orvane_yorn::platform
