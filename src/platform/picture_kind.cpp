#include "platform/picture_kind.hpp"

#include <algorithm>

namespace orvane_yorn::platform {
namespace {

// What lies beyond the end counts as 0.
std::int64_t byte(std::string_view bytes, std::size_t at)
{
    return at < bytes.size() ? static_cast<unsigned char>(bytes[at]) : 0;
}

std::int64_t big(std::string_view bytes, std::size_t at, int count)
{
    std::int64_t number = 0;
    for (int index = 0; index < count; ++index)
        number = number << 8 | byte(bytes, at + std::size_t(index));
    return number;
}

std::int64_t little(std::string_view bytes, std::size_t at, int count)
{
    std::int64_t number = 0;
    for (int index = count; index > 0; --index)
        number = number << 8 | byte(bytes, at + std::size_t(index - 1));
    return number;
}

// Signature, then chunks: SIZE NAME BODY CHECKSUM. "IHDR" comes first, and "acTL" before the picture when it moves.
PictureKind png(std::string_view bytes)
{
    auto name = [&](std::size_t at) { return bytes.substr(std::min(at + 4, bytes.size()), 4); };
    std::size_t at = 8;
    PictureKind kind{"image/png", name(at) == "IHDR" ? big(bytes, 16, 4) : 0, big(bytes, 20, 4)};
    while (at < bytes.size() && name(at) != "IDAT" && !kind.is_animated) {
        at += 12 + std::size_t(big(bytes, at, 4));
        kind.is_animated = name(at) == "acTL";
    }
    return kind;
}

// Each scan costs as much as a whole picture, and an empty one takes a few bytes. Usual are up to ten.
bool has_too_many_scans(std::string_view frame)
{
    constexpr std::string_view start_of_scan = "\xff\xda";
    constexpr int most = 32;
    int count = 0;
    for (std::size_t at = 0; count <= most && (at = frame.find(start_of_scan, at)) != frame.npos; at += 2)
        ++count;
    return count > most;
}

// FF MARKER LENGTH …, one after the other. The frame's own has its height and width.
PictureKind jpeg(std::string_view bytes)
{
    constexpr int first_without_length = 0xd0, start_of_scan = 0xda;
    for (std::size_t at = 2; byte(bytes, at) == 0xff;) {
        const std::int64_t marker = byte(bytes, at + 1);
        const bool begins_frame =
            marker >= 0xc0 && marker <= 0xcf && marker != 0xc4 && marker != 0xc8 && marker != 0xcc;
        if (marker == 0xff) { // filling
            ++at;
            continue;
        }
        if (begins_frame && has_too_many_scans(bytes.substr(at)))
            break;
        if (begins_frame)
            return {"image/jpeg", big(bytes, at + 7, 2), big(bytes, at + 5, 2)};
        if (marker < 0xc0 || (marker >= first_without_length && marker <= start_of_scan))
            break; // none belongs before the frame
        at += 2 + std::size_t(std::max<std::int64_t>(big(bytes, at + 2, 2), 2));
    }
    return {};
}

std::size_t palette_size(std::int64_t flags)
{
    return flags & 0x80 ? std::size_t(3) << ((flags & 7) + 1) : 0;
}

// Pieces of up to 255 bytes, each behind its length, up to an empty one.
std::size_t after_pieces(std::string_view bytes, std::size_t at)
{
    while (const std::int64_t size = byte(bytes, at))
        at += std::size_t(size) + 1;
    return at + 1;
}

// A frame may be larger than the screen that the file announces.
PictureKind gif(std::string_view bytes)
{
    constexpr std::int64_t extension = '!', frame = ',';
    PictureKind kind{"image/gif", little(bytes, 6, 2), little(bytes, 8, 2)};
    int frames = 0;
    for (std::size_t at = 13 + palette_size(byte(bytes, 10)); at < bytes.size();) {
        if (byte(bytes, at) == frame) {
            kind.is_animated = ++frames > 1;
            kind.width = std::max(kind.width, little(bytes, at + 1, 2) + little(bytes, at + 5, 2));
            kind.height = std::max(kind.height, little(bytes, at + 3, 2) + little(bytes, at + 7, 2));
            at = after_pieces(bytes, at + 11 + palette_size(byte(bytes, at + 9)));
        } else if (byte(bytes, at) == extension) {
            at = after_pieces(bytes, at + 2);
        } else {
            break;
        }
    }
    return kind;
}

// RIFF SIZE WEBP, then the first chunk, which is one of three.
PictureKind webp(std::string_view bytes)
{
    const std::string_view chunk = bytes.substr(12, 4);
    if (chunk == "VP8 ")
        return {"image/webp", little(bytes, 26, 2) & 0x3fff, little(bytes, 28, 2) & 0x3fff};
    if (chunk == "VP8L") {
        const std::int64_t both = little(bytes, 21, 4);
        return {"image/webp", (both & 0x3fff) + 1, (both >> 14 & 0x3fff) + 1};
    }
    if (chunk == "VP8X")
        return {"image/webp", little(bytes, 24, 3) + 1, little(bytes, 27, 3) + 1, (byte(bytes, 20) & 2) != 0};
    return {};
}

PictureKind read(std::string_view bytes)
{
    if (bytes.starts_with("\x89PNG"))
        return png(bytes);
    if (bytes.starts_with("\xff\xd8\xff"))
        return jpeg(bytes);
    if (bytes.starts_with("GIF8"))
        return gif(bytes);
    if (bytes.size() >= 16 && bytes.starts_with("RIFF") && bytes.substr(8).starts_with("WEBP"))
        return webp(bytes);
    return {};
}

} // namespace

std::optional<PictureKind> kind_of_picture(std::string_view bytes)
{
    const PictureKind kind = read(bytes);
    return kind.width > 0 && kind.height > 0 ? std::optional(kind) : std::nullopt;
}

} // namespace orvane_yorn::platform
