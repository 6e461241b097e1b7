/*
 * Builds a new GIF from the blocks it understands. Each read moves the one Source on, so the order
 * of the calls is the order of the file: screen, colours, then extensions and frames until a byte
 * that starts neither. Frame and pieces hand out views into the input; read_gif collects them and
 * puts the header in front last, since the frames may still enlarge the screen.
 */
#include "platform/picture_formats/formats.hpp"

namespace orvane_yorn::platform {
namespace {

using namespace std::string_literals;
using namespace std::string_view_literals;

std::string_view palette(Source& source, std::uint8_t flags)
{
    // The low three bits give the size: 7 makes 3 << 8 = 768 bytes, which is 256 colours of three
    // bytes.
    return flags & 0x80 ? source.take(std::size_t(3) << ((flags & 7) + 1)) : "";
}

// Pieces of up to 255 bytes, each behind its length, up to an empty one. Without that one, which the writer adds.
std::string_view pieces(Source& source)
{
    const std::string_view all = source.rest;
    while (!source.rest.empty() && source.rest[0] != 0) {
        const std::size_t size = 1 + std::uint8_t(source.rest[0]);
        // The file ends within this piece. The whole ones before it are kept, and an empty rest
        // leaves the caller nothing more to read.
        if (size > source.rest.size()) {
            const std::string_view whole = all.substr(0, all.size() - source.rest.size());
            source.rest = {};
            return whole;
        }
        source.take(size);
    }
    const std::string_view whole = all.substr(0, all.size() - source.rest.size());
    source.take(1);
    return whole;
}

// X Y WIDTH HEIGHT FLAGS, colours, and the size of the packed numbers before the pieces.
struct Frame {
    // Members are filled in the order of this declaration, which therefore has to be the order in
    // the file.
    std::string_view place, colours, code_size, data;

    explicit Frame(Source& source)
        : place(source.take(9))
        , colours(place.size() == 9 ? palette(source, std::uint8_t(place[8])) : "")
        , code_size(source.take(1))
        , data(pieces(source))
    {
    }
    std::uint32_t number(std::size_t at) const { return little(place.substr(at, 2)); }
    bool is_sound() const
    {
        // Data comes last, so if there is some, the place and the code size were complete and can
        // be indexed. That test has to stay first.
        return !data.empty() && number(4) > 0 && number(6) > 0 && code_size[0] >= 1 && code_size[0] <= 8;
    }
};

} // namespace

std::optional<Picture> read_gif(std::string_view bytes, Frames wanted)
{
    // 13 is 6 bytes of signature and 7 of screen, so screen[4] below exists.
    if (!bytes.starts_with("GIF8") || bytes.size() < 13)
        return {};
    constexpr std::string_view repeat = "\x0bNETSCAPE2.0\x03\x01";
    Source source{bytes.substr(6)};
    const std::string_view screen = source.take(7), colours = palette(source, std::uint8_t(screen[4]));
    Picture picture{.media_type = "image/gif",
                    .width = little(screen.substr(0, 2)),
                    .height = little(screen.substr(2, 2)),
                    .frames = 0};
    std::string loops, control, frames;
    frames.reserve(bytes.size());
    for (int kind = source.byte(); kind == '!' || kind == ','; kind = source.byte()) {
        if (kind == ',') {
            const Frame frame(source);
            if (!frame.is_sound())
                return {};
            // Some frames are larger than the screen that the file announces.
            picture.width = std::max<std::int64_t>(picture.width, frame.number(0) + frame.number(4));
            picture.height = std::max<std::int64_t>(picture.height, frame.number(2) + frame.number(6));
            // The control block counts for one frame only: it is written right before it and then
            // forgotten. One without a frame behind it never gets into the file.
            frames += control;
            frames.append(",").append(frame.place).append(frame.colours).append(frame.code_size).append(frame.data);
            frames += '\0';
            control.clear();
            if (++picture.frames == 1 && wanted == Frames::First)
                break;
            continue;
        }
        const int extension = source.byte();
        const std::string_view body = pieces(source);
        if (extension == 0xf9) // how long the next frame stays, and what comes after it
            control = body.size() == 5 && body[0] == 4 ? "!\xf9"s.append(body) + '\0' : "";
        else if (extension == 0xff && body.size() == repeat.size() + 2 && body.starts_with(repeat))
            loops = "!\xff"s.append(body) + '\0';
    }
    // The header has two bytes for each side. A frame 65535 wide at X 1 would need 65536.
    if (picture.frames == 0 || std::max(picture.width, picture.height) > 0xffff)
        return {};
    picture.bytes = "GIF89a" + as_little(std::uint32_t(picture.width), 2) + as_little(std::uint32_t(picture.height), 2);
    picture.bytes.append(screen.substr(4, 2)) += '\0';
    picture.bytes.append(colours).append(loops).append(frames) += ';';
    return picture;
}

} // namespace orvane_yorn::platform
