#include "platform/pictures.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace orvane_yorn::platform {
namespace {

double lanczos(double distance)
{
    const double angle = distance * std::numbers::pi;
    return distance == 0          ? 1
        : std::abs(distance) >= 3 ? 0
                                  : 3 * std::sin(angle) * std::sin(angle / 3) / (angle * angle);
}

double catmull_rom(double distance)
{
    const double x = std::abs(distance);
    return x < 1 ? (1.5 * x - 2.5) * x * x + 1 : x < 2 ? ((-0.5 * x + 2.5) * x - 4) * x + 2 : 0;
}

// Brings each row to `wanted` pixels and turns the picture over, so that a second call does the columns.
template <typename At> std::vector<Pixel> resample_rows(int width, int height, int wanted, Filter filter, At at)
{
    const auto [weight, lobes] = filter == Filter::Lanczos ? std::pair(&lanczos, 3) : std::pair(&catmull_rom, 2);
    const double step = double(width) / wanted, reach = std::max(step, 1.0);
    std::vector<Pixel> turned(std::size_t(wanted) * height);
    for (int target = 0; target < wanted; ++target) {
        const double middle = (target + 0.5) * step;
        const int first = std::max(0, int(middle - lobes * reach)),
                  end = std::min(width, int(middle + lobes * reach) + 1);
        std::vector<double> weights;
        for (int x = first; x < end; ++x)
            weights.push_back(weight((x + 0.5 - middle) / reach));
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

} // namespace

Ref<GdkPixbuf> decode_picture(std::string_view bytes, std::int64_t most_pixels)
{
    const char* format = bytes.starts_with("\x89PNG") ? "png" : bytes.starts_with("\xff\xd8") ? "jpeg" : nullptr;
    const Ref<GdkPixbufLoader> loader(format ? gdk_pixbuf_loader_new_with_type(format, nullptr) : nullptr);
    if (!loader)
        return {};
    auto check_size = +[](GdkPixbufLoader* asking, int width, int height, gpointer most) {
        if (std::int64_t(width) * height > *static_cast<std::int64_t*>(most))
            gdk_pixbuf_loader_set_size(asking, 0, 0); // ends the loading
    };
    g_signal_connect(loader, "size-prepared", GCallback(check_size), &most_pixels);
    const bool written =
        gdk_pixbuf_loader_write(loader, reinterpret_cast<const guchar*>(bytes.data()), bytes.size(), nullptr);
    if (!gdk_pixbuf_loader_close(loader, nullptr) || !written || !gdk_pixbuf_loader_get_pixbuf(loader))
        return {};
    // Cameras note how they were held instead of turning the picture.
    const Ref<GdkPixbuf> upright(gdk_pixbuf_apply_embedded_orientation(gdk_pixbuf_loader_get_pixbuf(loader)));
    return Ref<GdkPixbuf>(gdk_pixbuf_add_alpha(upright, false, 0, 0, 0));
}

std::string encode_picture(GdkPixbuf* picture, std::optional<int> jpeg_quality)
{
    const std::string quality = std::to_string(jpeg_quality.value_or(0));
    char* buffer = nullptr;
    gsize size = 0;
    if (!gdk_pixbuf_save_to_buffer(picture, &buffer, &size, jpeg_quality ? "jpeg" : "png", nullptr,
                                   jpeg_quality ? "quality" : nullptr, quality.c_str(), nullptr))
        return {};
    std::string bytes(buffer, size);
    g_free(buffer);
    return bytes;
}

std::string encode_fitting(GdkPixbuf* picture, int longest_side)
{
    constexpr int quality = 86;
    const int width = gdk_pixbuf_get_width(picture), height = gdk_pixbuf_get_height(picture);
    const double scale = std::min(1.0, double(longest_side) / std::max(width, height));
    auto side = [&](int full) { return std::max(1, int(std::round(full * scale))); };
    const Ref<GdkPixbuf> small(gdk_pixbuf_scale_simple(picture, side(width), side(height), GDK_INTERP_BILINEAR));
    return small ? encode_picture(small, is_opaque(small) ? std::optional(quality) : std::nullopt) : "";
}

std::vector<Pixel> resample(GdkPixbuf* source, int width, int height, Filter filter)
{
    const int old_width = gdk_pixbuf_get_width(source), old_height = gdk_pixbuf_get_height(source);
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
    const std::vector<Pixel> turned = resample_rows(old_width, old_height, width, filter, at);
    return resample_rows(old_height, width, height, filter,
                         [&](int x, int y) { return turned[std::size_t(y) * old_height + x]; });
}

std::array<std::uint8_t, 4> straight(const Pixel& pixel)
{
    std::array<std::uint8_t, 4> bytes;
    for (int channel = 0; channel < 4; ++channel) {
        const float value = channel == 3 ? pixel[3] : pixel[3] < 0.5F ? 0 : pixel[channel] * 255 / pixel[3];
        bytes[channel] = std::uint8_t(std::clamp(value + 0.5F, 0.0F, 255.0F));
    }
    return bytes;
}

} // namespace orvane_yorn::platform
