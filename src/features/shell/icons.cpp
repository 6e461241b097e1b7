#include "features/shell/icons.hpp"

#include "base/assets.hpp"
#include "base/glib.hpp"
#include "base/text.hpp"
#include "base/url.hpp"

#include <fmt/format.h>
#include <librsvg/rsvg.h>
#include <numbers>

namespace orvane_yorn::features::shell {
namespace {

using desktop::Rgba;

// A few bytes of PNG can claim to be gigabytes of pixels.
constexpr int largest_side = 4096;

// Premultiplied, so that what is transparent lends no colour.
using Pixel = std::array<float, 4>;

double lanczos(double distance)
{
    const double angle = distance * std::numbers::pi;
    return distance == 0          ? 1
        : std::abs(distance) >= 3 ? 0
                                  : 3 * std::sin(angle) * std::sin(angle / 3) / (angle * angle);
}

// Brings each row to `side` pixels and turns the picture over, so that a second call does the columns.
template <typename At> std::vector<Pixel> resample_rows(int width, int height, int side, At at)
{
    const double step = double(width) / side, reach = std::max(step, 1.0);
    std::vector<Pixel> turned(std::size_t(side) * height);
    for (int target = 0; target < side; ++target) {
        const double middle = (target + 0.5) * step;
        const int first = std::max(0, int(middle - 3 * reach)), end = std::min(width, int(middle + 3 * reach) + 1);
        std::vector<double> weights;
        for (int x = first; x < end; ++x)
            weights.push_back(lanczos((x + 0.5 - middle) / reach));
        const double total = std::reduce(weights.begin(), weights.end());
        for (int y = 0; y < height; ++y)
            for (int x = first; x < end; ++x) {
                const Pixel pixel = at(x, y);
                for (int channel = 0; channel < 4; ++channel)
                    turned[target * height + y][channel] += float(pixel[channel] * weights[x - first] / total);
            }
    }
    return turned;
}

void append_straight(Rgba& image, const Pixel& pixel)
{
    for (int channel = 0; channel < 4; ++channel) {
        const float value = channel == 3 ? pixel[3] : pixel[3] < 0.5F ? 0 : pixel[channel] * 255 / pixel[3];
        image.rgba.push_back(std::uint8_t(std::clamp(value + 0.5F, 0.0F, 255.0F)));
    }
}

Rgba shrunk(GdkPixbuf* source, int side)
{
    const int width = gdk_pixbuf_get_width(source), height = gdk_pixbuf_get_height(source);
    auto at = [pixels = gdk_pixbuf_read_pixels(source), stride = gdk_pixbuf_get_rowstride(source)](int x, int y) {
        const guint8* pixel = pixels + y * stride + x * 4;
        const float alpha = pixel[3];
        return Pixel{pixel[0] * alpha / 255, pixel[1] * alpha / 255, pixel[2] * alpha / 255, alpha};
    };
    if (width <= side && height <= side) {
        Rgba image{width, height};
        for (int index = 0; index < width * height; ++index)
            append_straight(image, at(index % width, index / width));
        return image;
    }
    const std::vector<Pixel> turned = resample_rows(width, height, side, at);
    Rgba image{side, side};
    for (const Pixel& pixel : resample_rows(height, side, side, [&](int x, int y) { return turned[y * height + x]; }))
        append_straight(image, pixel);
    return image;
}

// Stretched to fill the square. Without a base address the renderer loads nothing that the document refers to.
Icon render_svg(std::string_view text)
{
    Failure failure;
    Ref<RsvgHandle> document(
        rsvg_handle_new_from_data(reinterpret_cast<const guint8*>(text.data()), text.size(), failure.slot()));
    if (!document)
        return {};
    RsvgRectangle box{0, 0, menu_icon_size, menu_icon_size};
    rsvg_handle_get_intrinsic_size_in_pixels(document, &box.width, &box.height);
    if (!(box.width > 0 && box.height > 0))
        box = {0, 0, menu_icon_size, menu_icon_size};

    std::array<std::uint32_t, menu_icon_size * menu_icon_size> canvas{};
    cairo_surface_t* surface =
        cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(canvas.data()), CAIRO_FORMAT_ARGB32,
                                            menu_icon_size, menu_icon_size, menu_icon_size * 4);
    cairo_t* pen = cairo_create(surface);
    cairo_scale(pen, menu_icon_size / box.width, menu_icon_size / box.height);
    if (cairo_status(pen) == CAIRO_STATUS_SUCCESS)
        rsvg_handle_render_document(document, pen, &box, failure.slot());
    cairo_destroy(pen);
    cairo_surface_destroy(surface);

    Rgba image{menu_icon_size, menu_icon_size};
    for (std::uint32_t argb : canvas)
        append_straight(image, {float(argb >> 16 & 255), float(argb >> 8 & 255), float(argb & 255), float(argb >> 24)});
    return std::ranges::max(canvas) == 0 ? Icon() : image;
}

} // namespace

Icon decode_raster(std::string_view bytes, int side)
{
    const char* format = bytes.starts_with("\x89PNG") ? "png" : bytes.starts_with("\xff\xd8") ? "jpeg" : nullptr;
    Ref<GdkPixbufLoader> loader(format ? gdk_pixbuf_loader_new_with_type(format, nullptr) : nullptr);
    if (!loader)
        return {};
    auto check_size = +[](GdkPixbufLoader* asking, int width, int height) {
        if (std::max(width, height) > largest_side)
            gdk_pixbuf_loader_set_size(asking, 0, 0); // ends the loading
    };
    g_signal_connect(loader, "size-prepared", GCallback(check_size), nullptr);
    const bool written =
        gdk_pixbuf_loader_write(loader, reinterpret_cast<const guchar*>(bytes.data()), bytes.size(), nullptr);
    if (!gdk_pixbuf_loader_close(loader, nullptr) || !written || !gdk_pixbuf_loader_get_pixbuf(loader))
        return {};
    return shrunk(Ref<GdkPixbuf>(gdk_pixbuf_add_alpha(gdk_pixbuf_loader_get_pixbuf(loader), false, 0, 0, 0)), side);
}

// Each icon of the sheet is an svg element of its own, drawn on a grid of 16.
Icon from_sprite(std::string_view name)
{
    static const std::string sheet = asset("/resources/icons/sprite.svg").value_or("");
    const std::size_t start = sheet.find('>', sheet.find(fmt::format("id=\"{}\"", name))),
                      end = sheet.find("</svg>", start);
    if (end == sheet.npos)
        return {};
    return render_svg(
        fmt::format(R"(<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16" viewBox="0 0 16 16">{}</svg>)",
                    sheet.substr(start + 1, end - start - 1)));
}

Icon from_data_url(std::string_view url)
{
    const std::size_t comma = url.find(',');
    if (!url.starts_with("data:") || comma == url.npos)
        return {};
    const std::string_view header = url.substr(0, comma), payload = url.substr(comma + 1);
    const std::string bytes =
        header.ends_with(";base64") ? from_base64(trim(payload)).value_or("") : url_decode(payload);
    if (!header.starts_with("data:image/svg"))
        return decode_raster(bytes, menu_icon_size);
    // The renderer would also unpack a compressed document, of any size.
    return !bytes.empty() && valid_utf8(bytes) == bytes ? render_svg(bytes) : Icon();
}

} // namespace orvane_yorn::features::shell
