/*
 * Works out how many bytes the user's picture may have and encodes it anew until it fits.
 * prepare_upload goes through ever smaller sizes and, at each, through falling qualities, and
 * takes the first result within the limit. What it returns can still be too large, so the caller
 * has to check.
 */
#include "features/files/avatar.hpp"

#include "platform/pictures.hpp"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace orvane_yorn::features::files::avatar {
namespace {

constexpr std::uint64_t usual_limit = 200000, highest_limit = 1 << 20;
constexpr int longest_edge = 320, shortest_edge = 48;
constexpr int unpacked_side = 1280; // from there the finer filter goes on

Ref<GdkPixbuf> scaled(GdkPixbuf* picture, int width, int height)
{
    Ref<GdkPixbuf> small(gdk_pixbuf_new(GDK_COLORSPACE_RGB, false, 8, width, height));
    guint8* rows = gdk_pixbuf_get_pixels(small);
    const int stride = gdk_pixbuf_get_rowstride(small);
    int index = 0;
    for (const platform::Pixel& pixel : platform::resample(picture, width, height, platform::Filter::CatmullRom)) {
        const auto colours = platform::straight(pixel);
        // Rows may be padded, so the place follows from the stride: at a width of 10, index 23 is
        // row 2, column 3, nine bytes into that row. Only three bytes are copied, as the target
        // has no alpha.
        std::copy_n(colours.data(), 3, rows + std::size_t(index / width) * stride + std::size_t(index % width) * 3);
        ++index;
    }
    return small;
}

} // namespace

Result<std::uint64_t> effective_max(std::optional<std::int64_t> permitted)
{
    if (!permitted)
        return usual_limit;
    // Has to come before the next check, which would refuse -1 as well.
    if (*permitted == -1)
        return highest_limit;
    if (*permitted <= 0)
        return fail("error.avatarForbidden");
    return std::min<std::uint64_t>(*permitted, highest_limit);
}

Result<std::string> prepare_upload(const std::string& bytes, std::uint64_t limit)
{
    const auto read = platform::read_picture(bytes);
    if (!read)
        return fail("error.pictureFormat");
    const Ref<GdkPixbuf> picture = TRY(platform::decode_picture(*read, unpacked_side));
    const bool may_move = read->media_type == "image/gif" || read->media_type == "image/webp";
    // Several frames are kept even above the limit; a still one above it goes on to be encoded
    // anew.
    if (may_move && (read->bytes.size() <= limit || read->frames > 1)) // a still one isn't what was chosen
        return read->bytes;
    const double width = gdk_pixbuf_get_width(picture), height = gdk_pixbuf_get_height(picture);
    const double longest = std::max(width, height);
    std::string smallest;
    // From 320 the edges are 240, 180, 135, 101, 75 and 56; 42 is too short. A picture whose
    // longest edge is below 48 skips the loop.
    for (int edge = int(std::min<double>(longest, longest_edge)); edge >= shortest_edge; edge = edge * 3 / 4) {
        auto side = [&](double full) { return std::max(int(std::round(full * edge / longest)), 1); };
        const Ref<GdkPixbuf> small = scaled(picture, side(width), side(height));
        for (int quality : {90, 80, 70, 60, 50, 40}) {
            std::string encoded = platform::encode_picture(small, quality);
            if (!encoded.empty() && encoded.size() <= limit)
                return encoded;
            if (!encoded.empty() && (smallest.empty() || encoded.size() < smallest.size()))
                smallest = std::move(encoded);
        }
    }
    // Nothing has fitted. The original is returned if there was no attempt or it is within the
    // limit itself, else the smallest attempt.
    return smallest.empty() || read->bytes.size() <= limit ? read->bytes : smallest;
}

std::string format_byte_size(std::uint64_t bytes)
{
    if (bytes < 1024)
        return fmt::format("{} B", bytes);
    if (bytes < 1 << 20)
        return fmt::format("{:.1f} KiB", double(bytes) / 1024);
    return fmt::format("{:.2f} MiB", double(bytes) / (1 << 20));
}

} // namespace orvane_yorn::features::files::avatar
