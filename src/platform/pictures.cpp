/*
 * Unpacks encoded pictures into GdkPixbufs that fit a wanted size, writes pixbufs as JPEG, PNG or
 * WebP, and resizes them in floats. decode_picture tries libjpeg for JPEG and libwebp for WebP;
 * gdk-pixbuf's loaders take the rest, and a JPEG that libjpeg gave up. What it returns has four
 * channels, and is_opaque, encode_webp and resample rely on that, since they step through the
 * pixels four bytes at a time. resample filters colours multiplied with alpha, and straight turns
 * one of its pixels back into plain bytes.
 */
#include "platform/pictures.hpp"

#include <algorithm>
#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <fmt/format.h>
#include <jpeglib.h>
#include <numbers>
#include <numeric>
#include <webp/decode.h>
#include <webp/encode.h>

namespace orvane_yorn::platform {
namespace {

// A sinc faded out by a wider one. Distance 0 is a case of its own, as the formula would divide by
// zero there. Between 1 and 2 the weight is negative, which keeps edges sharp but lets results
// overshoot.
double lanczos(double distance)
{
    const double angle = distance * std::numbers::pi;
    return distance == 0          ? 1
        : std::abs(distance) >= 3 ? 0
                                  : 3 * std::sin(angle) * std::sin(angle / 3) / (angle * angle);
}

// Two cubic pieces that meet at 0 for distance 1 and end at 0 for distance 2. Halfway between two
// pixels, the two nearest weigh 0.5625 each and the next two -0.0625 each, which makes 1.
double catmull_rom(double distance)
{
    const double x = std::abs(distance);
    return x < 1 ? (1.5 * x - 2.5) * x * x + 1 : x < 2 ? ((-0.5 * x + 2.5) * x - 4) * x + 2 : 0;
}

// Brings each row to `wanted` pixels and turns the picture over, so that a second call does the columns.
template <typename At> std::vector<Pixel> resample_rows(int width, int height, int wanted, Filter filter, At at)
{
    const auto [weight, lobes] = filter == Filter::Lanczos ? std::pair(&lanczos, 3) : std::pair(&catmull_rom, 2);
    // When shrinking, the filter is stretched by the step so that it skips no source pixel: from
    // 400 to 100 both are 4, and Lanczos looks 12 pixels to either side. When enlarging, reach
    // stays 1, or the filter would become narrower than the gap between pixels.
    const double step = double(width) / wanted, reach = std::max(step, 1.0);
    std::vector<Pixel> turned(std::size_t(wanted) * height);
    for (int target = 0; target < wanted; ++target) {
        const double middle = (target + 0.5) * step;
        const int first = std::max(0, int(middle - lobes * reach)),
                  end = std::min(width, int(middle + lobes * reach) + 1);
        std::vector<double> weights;
        for (int x = first; x < end; ++x)
            weights.push_back(weight((x + 0.5 - middle) / reach));
        // At the picture's edges part of the window is missing, and the weights needn't add up to
        // 1 elsewhere either. Dividing by their sum keeps an even area at its brightness.
        const double total = std::reduce(weights.begin(), weights.end());
        for (int y = 0; y < height; ++y)
            for (int x = first; x < end; ++x) {
                const Pixel pixel = at(x, y);
                for (int channel = 0; channel < 4; ++channel)
                    turned[std::size_t(target) * height + y][channel] +=
                        float(pixel[channel] * weights[x - first] / total);
            }
    }
    return turned;
}

// Looks at the fourth byte of each pixel, so the pixbuf must have an alpha channel.
bool is_opaque(GdkPixbuf* picture)
{
    const guint8* pixels = gdk_pixbuf_read_pixels(picture);
    const int width = gdk_pixbuf_get_width(picture), height = gdk_pixbuf_get_height(picture),
              stride = gdk_pixbuf_get_rowstride(picture);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            if (pixels[std::size_t(y) * stride + std::size_t(x) * 4 + 3] != 255)
                return false;
    return true;
}

// Never enlarges. 4000 x 3000 with a side of 1000 gives 1000 x 750. A thin picture keeps at least
// one pixel: of 5000 x 2, the short side would be 0.4 and round to 0.
std::pair<int, int> fitting(int width, int height, int longest_side)
{
    const double scale = std::min(1.0, double(longest_side) / std::max(width, height));
    auto side = [&](int full) { return std::max(1, int(std::round(full * scale))); };
    return {side(width), side(height)};
}

// What is unpacked whole before it is made smaller takes 512 MB at most.
constexpr std::int64_t most_pixels = (512 << 20) / 4;

// Half, a quarter or an eighth of its size while it is unpacked, as long as that is large enough. Nothing for the few
// with the colours of printers. The loader below would draw a photo that comes in ten scans ten times.
Ref<GdkPixbuf> read_photo(std::string_view bytes, int longest_side)
{
    // Zeroed, so that destroying it does no harm when jpeg_create_decompress itself fails.
    jpeg_decompress_struct photo{};
    jpeg_error_mgr errors;
    std::jmp_buf way_out;
    // Volatile because it changes after setjmp: an ordinary local might not have its value any
    // more when the error branch frees it.
    GdkPixbuf* volatile picture = nullptr;
    photo.err = jpeg_std_error(&errors);
    errors.emit_message = [](j_common_ptr, int) {};
    // libjpeg's own handler would end the process. A replacement must not return either, so it
    // jumps back to the setjmp that client_data leads to.
    errors.error_exit = [](j_common_ptr photo) { std::longjmp(*static_cast<std::jmp_buf*>(photo->client_data), 1); };
    photo.client_data = &way_out;
    // longjmp runs no destructors, so nothing that needs one may be created in this block.
    if (setjmp(way_out) == 0) {
        jpeg_create_decompress(&photo);
        jpeg_mem_src(&photo, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
        jpeg_read_header(&photo, true);
        if (photo.num_components == 4)
            std::longjmp(way_out, 1);
        const int longest = int(std::max(photo.image_width, photo.image_height));
        photo.scale_num = photo.scale_denom = 1;
        // Stops before the longest side would fall below the wanted one. With 4000 and 900, a half
        // is 2000 and a quarter 1000, but an eighth only 500, so it unpacks a quarter.
        while (photo.scale_denom < 8 && longest / int(photo.scale_denom * 2) >= longest_side)
            photo.scale_denom *= 2;
        // Sets alpha to 255 itself, so each row can go straight into the four-channel pixbuf.
        photo.out_color_space = JCS_EXT_RGBA;
        jpeg_start_decompress(&photo);
        picture = gdk_pixbuf_new(GDK_COLORSPACE_RGB, true, 8, int(photo.output_width), int(photo.output_height));
        while (picture && photo.output_scanline < photo.output_height) {
            JSAMPROW row =
                gdk_pixbuf_get_pixels(picture) + std::size_t(gdk_pixbuf_get_rowstride(picture)) * photo.output_scanline;
            jpeg_read_scanlines(&photo, &row, 1);
        }
    } else if (picture) {
        g_object_unref(picture);
        picture = nullptr;
    }
    jpeg_destroy_decompress(&photo);
    return Ref<GdkPixbuf>(picture);
}

Ref<GdkPixbuf> read_webp(const Picture& still, int longest_side)
{
    const auto [width, height] = fitting(int(still.width), int(still.height), longest_side);
    Ref<GdkPixbuf> picture(gdk_pixbuf_new(GDK_COLORSPACE_RGB, true, 8, width, height));
    WebPDecoderConfig wanted;
    if (!picture || !WebPInitDecoderConfig(&wanted))
        return {};
    wanted.options.use_scaling = true;
    wanted.options.scaled_width = width;
    wanted.options.scaled_height = height;
    wanted.output.colorspace = MODE_RGBA;
    // libwebp scales and writes right into the pixbuf's memory, so there is no copy to make and no
    // output buffer to free.
    wanted.output.is_external_memory = true;
    wanted.output.u.RGBA = {gdk_pixbuf_get_pixels(picture), gdk_pixbuf_get_rowstride(picture),
                            gdk_pixbuf_get_byte_length(picture)};
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(still.bytes.data());
    return WebPDecode(bytes, still.bytes.size(), &wanted) == VP8_STATUS_OK ? std::move(picture) : Ref<GdkPixbuf>();
}

Ref<GdkPixbuf> load(const Picture& picture, int longest_side)
{
    // "image/png" becomes "png". Without a slash, npos + 1 wraps to 0 and the whole text is taken.
    const std::string format(picture.media_type.substr(picture.media_type.find('/') + 1));
    const Ref<GdkPixbufLoader> loader(gdk_pixbuf_loader_new_with_type(format.c_str(), nullptr));
    if (!loader)
        return {};
    auto make_fit = +[](GdkPixbufLoader* asking, int width, int height, gpointer most) {
        const auto [new_width, new_height] = fitting(width, height, *static_cast<int*>(most));
        if (new_width < width || new_height < height)
            gdk_pixbuf_loader_set_size(asking, new_width, new_height);
    };
    g_signal_connect(loader, "size-prepared", GCallback(make_fit), &longest_side);
    const auto* bytes = reinterpret_cast<const guchar*>(picture.bytes.data());
    const bool written = gdk_pixbuf_loader_write(loader, bytes, picture.bytes.size(), nullptr);
    // Closing comes first in the condition, as a loader has to be closed even when writing failed.
    // The pixbuf belongs to the loader, so the result takes a reference of its own.
    GdkPixbuf* loaded =
        gdk_pixbuf_loader_close(loader, nullptr) && written ? gdk_pixbuf_loader_get_pixbuf(loader) : nullptr;
    return Ref<GdkPixbuf>(loaded ? GDK_PIXBUF(g_object_ref(loaded)) : nullptr);
}

} // namespace

Result<Ref<GdkPixbuf>> decode_picture(const Picture& picture, int longest_side)
{
    // If the first frame can't be taken out, the reader gets the whole picture instead.
    const auto first = picture.frames > 1 ? read_picture(picture.bytes, Frames::First) : std::nullopt;
    const Picture& still = first ? *first : picture;
    Ref<GdkPixbuf> read = still.media_type == "image/jpeg" ? read_photo(still.bytes, longest_side) : Ref<GdkPixbuf>();
    // Checked only after read_photo, which shrinks while it unpacks and so may take larger photos.
    // One that it gave up has to pass here like the rest. The limit is 134,217,728 pixels, shown
    // as 134 MP.
    if (!read && still.pixels() > most_pixels)
        return fail("error.pictureTooLarge", {{"limit", fmt::format("{} MP", most_pixels / 1'000'000)}});
    if (!read)
        read = still.media_type == "image/webp" ? read_webp(still, longest_side) : load(still, longest_side);
    if (!read)
        return fail("error.pictureDamaged");
    // Cameras note how they were held instead of turning the picture.
    gdk_pixbuf_set_option(read, "orientation", std::to_string(picture.orientation).c_str());
    const Ref<GdkPixbuf> upright(gdk_pixbuf_apply_embedded_orientation(read));
    const int width = gdk_pixbuf_get_width(upright), height = gdk_pixbuf_get_height(upright);
    // Measured after turning, which may swap the sides. read_photo only halves, so a step can be
    // left: 1000 x 750 for a side of 900 becomes 900 x 675.
    const auto [new_width, new_height] = fitting(width, height, longest_side);
    if (new_width == width && new_height == height)
        return Ref<GdkPixbuf>(gdk_pixbuf_add_alpha(upright, false, 0, 0, 0));
    const Ref<GdkPixbuf> small(gdk_pixbuf_scale_simple(upright, new_width, new_height, GDK_INTERP_BILINEAR));
    return Ref<GdkPixbuf>(gdk_pixbuf_add_alpha(small, false, 0, 0, 0));
}

std::string encode_picture(GdkPixbuf* picture, std::optional<int> jpeg_quality)
{
    const std::string quality = std::to_string(jpeg_quality.value_or(0));
    char* buffer = nullptr;
    gsize size = 0;
    // Without a quality the first option name is null, which ends the argument list early, and the
    // text after it is never read.
    if (!gdk_pixbuf_save_to_buffer(picture, &buffer, &size, jpeg_quality ? "jpeg" : "png", nullptr,
                                   jpeg_quality ? "quality" : nullptr, quality.c_str(), nullptr))
        return {};
    std::string bytes(buffer, size);
    g_free(buffer);
    return bytes;
}

// JPEG has no alpha, so a single pixel that isn't fully opaque is enough to choose PNG.
std::string encode_briefly(GdkPixbuf* picture)
{
    constexpr int quality = 86;
    return encode_picture(picture, is_opaque(picture) ? std::optional(quality) : std::nullopt);
}

std::string encode_webp(GdkPixbuf* picture, float quality)
{
    std::uint8_t* encoded = nullptr;
    // The size is 0 on failure, which makes the string empty.
    const std::size_t size =
        WebPEncodeRGBA(gdk_pixbuf_read_pixels(picture), gdk_pixbuf_get_width(picture), gdk_pixbuf_get_height(picture),
                       gdk_pixbuf_get_rowstride(picture), quality, &encoded);
    std::string bytes(reinterpret_cast<const char*>(encoded), size);
    WebPFree(encoded);
    return bytes;
}

std::vector<Pixel> resample(GdkPixbuf* source, int width, int height, Filter filter)
{
    const int old_width = gdk_pixbuf_get_width(source), old_height = gdk_pixbuf_get_height(source);
    // Red 200 with alpha 51 becomes 40, and a fully transparent pixel becomes all zeros, whatever
    // colour it hides.
    auto at = [pixels = gdk_pixbuf_read_pixels(source), stride = gdk_pixbuf_get_rowstride(source)](int x, int y) {
        const guint8* pixel = pixels + std::size_t(y) * stride + std::size_t(x) * 4;
        const float alpha = pixel[3];
        return Pixel{pixel[0] * alpha / 255, pixel[1] * alpha / 255, pixel[2] * alpha / 255, alpha};
    };
    if (width == old_width && height == old_height) {
        std::vector<Pixel> same;
        same.reserve(std::size_t(width) * height);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                same.push_back(at(x, y));
        return same;
    }
    // This holds `width` rows of `old_height` pixels each, one for every new column. The second
    // pass reads those as its rows and turns them over again, so the result lies in normal order.
    const std::vector<Pixel> turned = resample_rows(old_width, old_height, width, filter, at);
    return resample_rows(old_height, width, height, filter,
                         [&](int x, int y) { return turned[std::size_t(y) * old_height + x]; });
}

std::array<std::uint8_t, 4> straight(const Pixel& pixel)
{
    std::array<std::uint8_t, 4> bytes;
    for (int channel = 0; channel < 4; ++channel) {
        // An alpha that rounds to 0 leaves no colour to restore, and dividing by it would blow up
        // tiny errors. Otherwise 40 with alpha 51 gives 200 again.
        const float value = channel == 3 ? pixel[3] : pixel[3] < 0.5F ? 0 : pixel[channel] * 255 / pixel[3];
        // Adding a half makes the cast round. The clamp is needed because negative weights can
        // push values below 0 or above 255.
        bytes[channel] = std::uint8_t(std::clamp(value + 0.5F, 0.0F, 255.0F));
    }
    return bytes;
}

} // namespace orvane_yorn::platform
