#include "platform/picture_formats/formats.hpp"

#include <utility>

namespace orvane_yorn::platform {
namespace {

using namespace std::string_literals;
using namespace std::string_view_literals;

// Each costs as much as a whole picture, and an empty one takes a few bytes. Usual are up to ten.
constexpr int most_scans = 32;

enum Marker {
    Huffman = 0xc4,
    Arithmetic = 0xcc,
    FirstRestart = 0xd0,
    Start = 0xd8,
    End = 0xd9,
    Scan = 0xda,
    Quantities = 0xdb,
    Interval = 0xdd,
    Jfif = 0xe0,
    Exif = 0xe1,
    Adobe = 0xee
};

// Whole pictures, in one go or refined by several; the others are rare and drawn by nobody.
bool begins_frame(int marker)
{
    return (marker >= 0xc0 && marker <= 0xc2) || marker == 0xc9 || marker == 0xca;
}

// FF MARKER, behind whatever doesn't belong there; -1 at the end.
int next_marker(Source& source)
{
    int byte = source.byte();
    for (int before = 0; byte >= 0; before = std::exchange(byte, source.byte()))
        if (before == 0xff && byte != 0xff && byte != 0)
            return byte;
    return -1;
}

void write(std::string& file, int marker, std::string_view body)
{
    file += '\xff';
    file += char(marker);
    file += as_big(std::uint32_t(body.size() + 2)).substr(2);
    file += body;
}

// Up to the next marker that isn't part of it.
std::string_view packed_data(Source& source)
{
    std::size_t end = source.rest.find('\xff');
    for (; end != source.rest.npos && end + 1 < source.rest.size(); end = source.rest.find('\xff', end + 2))
        if (const auto next = std::uint8_t(source.rest[end + 1]); next != 0 && (next < FirstRestart || next >= Start))
            return source.take(end);
    return source.take(end); // without the half of a marker that may end the file
}

// How the camera was held, 1 to 8: "Exif" 0 0, then a list of notes in either order of bytes.
int orientation_of(std::string_view body)
{
    constexpr std::uint32_t wanted = 0x112;
    const std::string_view notes = body.substr(std::min<std::size_t>(6, body.size()));
    auto number = [&, read = notes.starts_with("II") ? little : big](std::size_t at, std::size_t count) {
        return at < notes.size() ? read(notes.substr(at, count)) : 0;
    };
    const std::size_t list = number(4, 4);
    for (std::size_t note = 0; body.starts_with("Exif\0\0"sv) && note < number(list, 2); ++note)
        if (const std::size_t at = list + 2 + note * 12; number(at, 2) == wanted)
            return int(number(at + 8, 2));
    return 1;
}

std::string orientation_note(int orientation)
{
    return "Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0"s + char(orientation) + "\0\0\0\0\0\0"s;
}

// PRECISION HEIGHT WIDTH COUNT, then three bytes for each component.
bool is_sound_frame(std::string_view body)
{
    return body.size() >= 9 && body[0] == 8 && body[5] >= 1 && body[5] <= 4
        && body.size() == 6 + 3 * std::size_t(body[5]);
}

} // namespace

std::optional<Picture> read_jpeg(std::string_view bytes, Frames)
{
    if (!bytes.starts_with("\xff\xd8\xff"))
        return {};
    Picture picture{.media_type = "image/jpeg", .bytes = "\xff\xd8"};
    std::string& file = picture.bytes;
    file.reserve(bytes.size() + 100);
    Source source{bytes.substr(2)};
    int scans = 0;
    for (int marker = next_marker(source); marker >= 0 && marker != End; marker = next_marker(source)) {
        if (marker == Start || marker < 0xc0 || (marker >= FirstRestart && marker < Start))
            continue;
        const std::uint32_t size = big(source.take(2));
        const std::string_view body = source.take(std::max(size, 2U) - 2);
        const bool has_begun = picture.width > 0;
        if (marker == Huffman || marker == Arithmetic || marker == Quantities || marker == Interval)
            write(file, marker, body);
        else if (begins_frame(marker)) {
            if (has_begun || !is_sound_frame(body))
                return {};
            picture.height = big(body.substr(1, 2));
            picture.width = big(body.substr(3, 2));
            write(file, marker, body);
        } else if (marker == Scan) {
            if (!has_begun || ++scans > most_scans)
                return {};
            write(file, marker, body);
            file += packed_data(source);
        } else if (has_begun) {
            continue;
        } else if (marker == Jfif && body.starts_with("JFIF\0"sv) && body.size() >= 14) {
            write(file, marker, std::string(body.substr(0, 12)) + "\0\0"s); // without its thumbnail
        } else if (marker == Adobe && body.starts_with("Adobe") && body.size() >= 12) {
            write(file, marker, body.substr(0, 12)); // how the colours are stored
        } else if (marker == Exif) {
            if (const int orientation = orientation_of(body); orientation > 1 && orientation <= 8) {
                picture.orientation = orientation;
                write(file, marker, orientation_note(orientation));
            }
        }
    }
    file += "\xff\xd9";
    return scans > 0 ? std::optional(std::move(picture)) : std::nullopt;
}

} // namespace orvane_yorn::platform
