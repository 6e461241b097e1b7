/*
 * Takes a PNG apart and writes it anew from the chunks it knows. read_pieces collects header,
 * tables, packed data and frames; read_png checks them, decides whether the picture still moves,
 * and writes everything in a fixed order with new checksums and frame numbers. If the frames don't
 * add up, the still picture from IDAT remains.
 */
#include "platform/picture_formats/formats.hpp"
#include "protocol/hash.hpp"

#include <vector>

namespace orvane_yorn::platform {
namespace {

using namespace std::string_literals;

constexpr std::string_view signature = "\x89PNG\r\n\x1a\n";

// SIZE NAME BODY CHECKSUM
void write(std::string& file, std::string_view name, std::string_view body)
{
    // The size counts the body alone, but the checksum covers name and body, so it starts behind
    // the size.
    file += as_big(std::uint32_t(body.size()));
    const std::size_t start = file.size();
    file.append(name).append(body);
    file += as_big(protocol::crc32(std::string_view(file).substr(start)));
}

// WIDTH HEIGHT DEPTH COLOURS 0 0 INTERLACED
bool is_sound_header(std::string_view body)
{
    if (body.size() != 13 || big(body.substr(10, 2)) != 0 || std::uint8_t(body[12]) > 1)
        return false;
    // The depths allowed for each kind of colours, which is the index: 3 allows 1, 2, 4 and 8 but
    // not 16, while 1 and 5 allow none.
    const std::string_view depths[] = {"\1\2\4\x08\x10", "", "\x08\x10", "\1\2\4\x08", "\x08\x10", "", "\x08\x10"};
    const auto colours = std::uint8_t(body[9]);
    return colours < std::size(depths) && depths[colours].contains(body[8]);
}

// Behind its number: WIDTH HEIGHT X Y DELAY DELAY DISPOSAL BLENDING
struct Frame {
    std::string_view control;
    std::string data;

    bool fits_into(std::string_view header) const
    {
        // In 64 bits, because the sum of two four-byte numbers may not fit into 32: 0xffffffff + 2
        // would become 1 and seem to fit.
        auto number = [&](std::size_t at) { return std::uint64_t(big(control.substr(at, 4))); };
        return control.size() == 22 && number(0) > 0 && number(4) > 0
            && number(0) + number(8) <= big(header.substr(0, 4)) && number(4) + number(12) <= big(header.substr(4, 4))
            && control[20] <= 2 && control[21] <= 1;
    }
};

// The views point into the file's bytes, which have to outlive them. The data is a copy, since it
// may be spread over several chunks.
struct Pieces {
    std::string_view header, palette, transparent;
    std::string data;
    std::string_view plays;
    std::vector<Frame> frames; // an empty one shares the picture's own data
};

Pieces read_pieces(Source source)
{
    Pieces pieces;
    while (source.rest.size() > 8) {
        const std::size_t size = big(source.take(4));
        const std::string_view name = source.take(4), body = source.take(size);
        // A chunk that the end of the file cuts off isn't used, but those before it are.
        if (body.size() < size || name == "IEND")
            break;
        // The checksum is skipped without a look, as write makes a new one.
        source.take(4);
        if (pieces.header.empty() && name != "IHDR")
            break;
        // fcTL and fdAT begin with a running number, which is cut off because read_png counts
        // again: 26 bytes become the 22 that fits_into expects. An fcTL ahead of IDAT gets no data
        // of its own, which marks it as the picture itself. Header, tables and plays count only
        // before the first IDAT, and the last of several wins.
        if (name == "IDAT")
            pieces.data += body;
        else if (name == "fcTL" && body.size() == 26)
            pieces.frames.push_back({body.substr(4), {}});
        else if (name == "fdAT" && body.size() > 4 && !pieces.frames.empty())
            pieces.frames.back().data += body.substr(4);
        else if (pieces.data.empty() && name == "IHDR")
            pieces.header = body;
        else if (pieces.data.empty() && name == "PLTE" && body.size() <= 768 && body.size() % 3 == 0)
            pieces.palette = body;
        else if (pieces.data.empty() && name == "tRNS" && body.size() <= 256)
            pieces.transparent = body;
        else if (pieces.data.empty() && name == "acTL" && body.size() == 8)
            pieces.plays = body.substr(4);
    }
    return pieces;
}

} // namespace

std::optional<Picture> read_png(std::string_view bytes, Frames wanted)
{
    if (!bytes.starts_with(signature))
        return {};
    Pieces pieces = read_pieces({bytes.substr(signature.size())});
    if (!is_sound_header(pieces.header) || pieces.data.empty())
        return {};
    std::vector<Frame>& frames = pieces.frames;
    std::erase_if(frames, [&](const Frame& frame) { return !frame.fits_into(pieces.header); });
    // Only the first one may be the picture itself.
    const bool begins_with_picture = !frames.empty() && frames[0].data.empty()
        && frames[0].control.starts_with(std::string(pieces.header.substr(0, 8)) + "\0\0\0\0\0\0\0\0"s);
    // One frame without data is allowed if it is the picture itself, otherwise none: the bool
    // counts as 1 or 0. A single frame doesn't move, so it is dropped too.
    if (frames.size() < 2 || pieces.plays.empty() || wanted == Frames::First
        || std::ranges::count(frames, "", &Frame::data) > begins_with_picture)
        frames.clear();

    Picture picture{.media_type = "image/png",
                    .width = big(pieces.header.substr(0, 4)),
                    .height = big(pieces.header.substr(4, 4)),
                    .frames = std::max<std::size_t>(frames.size(), 1),
                    .bytes = std::string(signature)};
    std::string& file = picture.bytes;
    file.reserve(bytes.size() + 100);
    write(file, "IHDR", pieces.header);
    if (!frames.empty())
        write(file, "acTL", as_big(std::uint32_t(frames.size())).append(pieces.plays));
    for (const auto& [name, body] : {std::pair("PLTE", pieces.palette), {"tRNS", pieces.transparent}})
        if (!body.empty())
            write(file, name, body);
    // fcTL and fdAT share this counter, so they have to be written in the order of the file. With
    // a first frame that is the picture: fcTL 0, IDAT, fcTL 1, fdAT 2, fcTL 3, fdAT 4.
    std::uint32_t number = 0;
    auto numbered = [&](std::string_view body) { return as_big(number++).append(body); };
    // The frames may have been cleared since begins_with_picture was worked out, so both are
    // asked.
    if (begins_with_picture && !frames.empty())
        write(file, "fcTL", numbered(frames[0].control));
    write(file, "IDAT", pieces.data);
    // The frame without data was written before IDAT already.
    for (const Frame& frame : frames)
        if (!frame.data.empty()) {
            write(file, "fcTL", numbered(frame.control));
            write(file, "fdAT", numbered(frame.data));
        }
    write(file, "IEND", "");
    return picture;
}

} // namespace orvane_yorn::platform
