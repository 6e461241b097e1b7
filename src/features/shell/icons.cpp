/*
 * Turns SVG text and raster pictures into small RGBA images with straight alpha. SVG, from the
 * sheet or from a data URL, is drawn by librsvg through cairo onto a 16 by 16 canvas; other
 * pictures are decoded within limits and resampled. Input that can't be used ends as an empty Icon
 * and not as an error.
 */
#include "features/shell/icons.hpp"

#include "base/assets.hpp"
#include "base/glib.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "platform/pictures.hpp"

#include <fmt/format.h>
#include <librsvg/rsvg.h>

namespace orvane_yorn::features::shell {
namespace {

using desktop::Rgba;

constexpr int menu_icon_size = 16;
// From there the finer filter goes on.
constexpr int most_unpacked_side = 512;
// 16,777,216 pixels, as in a picture of 4096 by 4096.
constexpr std::int64_t most_pixels = 1 << 24;

void append_straight(Rgba& image, const platform::Pixel& pixel)
{
    const auto bytes = platform::straight(pixel);
    image.rgba.insert(image.rgba.end(), bytes.begin(), bytes.end());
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
    // A document without a usable size of its own is drawn into a 16 by 16 box, which also keeps
    // the divisions below from dividing by zero.
    if (!(box.width > 0 && box.height > 0))
        box = {0, 0, menu_icon_size, menu_icon_size};

    // Cairo draws straight into this array, so it must outlive the surface; a row takes 16 * 4 =
    // 64 bytes.
    std::array<std::uint32_t, menu_icon_size * menu_icon_size> canvas{};
    cairo_surface_t* surface =
        cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(canvas.data()), CAIRO_FORMAT_ARGB32,
                                            menu_icon_size, menu_icon_size, menu_icon_size * 4);
    cairo_t* pen = cairo_create(surface);
    // Each axis has its own factor: a box of 32 by 64 is scaled by 0.5 and 0.25.
    cairo_scale(pen, menu_icon_size / box.width, menu_icon_size / box.height);
    if (cairo_status(pen) == CAIRO_STATUS_SUCCESS)
        rsvg_handle_render_document(document, pen, &box, failure.slot());
    cairo_destroy(pen);
    // Gone before the canvas is read, so that cairo has finished writing to it.
    cairo_surface_destroy(surface);

    Rgba image{menu_icon_size, menu_icon_size};
    // Cairo's ARGB32 is a native 32-bit word with alpha on top and colours already multiplied by
    // it, hence the shifts and the conversion.
    for (std::uint32_t argb : canvas)
        append_straight(image, {float(argb >> 16 & 255), float(argb >> 8 & 255), float(argb & 255), float(argb >> 24)});
    // A canvas of zeros is wholly transparent: nothing was drawn, and the caller may try another
    // source.
    return std::ranges::max(canvas) == 0 ? Icon() : image;
}

} // namespace

Icon decode_raster(std::string_view bytes, int side)
{
    const auto read = platform::read_picture(bytes);
    // The count is checked before decode_picture is called, so a huge picture is turned away
    // without being unpacked there.
    if (!read || read->pixels() > most_pixels)
        return {};
    const Result<Ref<GdkPixbuf>> picture = platform::decode_picture(*read, most_unpacked_side);
    if (!picture)
        return {};
    Rgba image{gdk_pixbuf_get_width(*picture), gdk_pixbuf_get_height(*picture)};
    // Proportions are not kept: with a side of 16, 64 by 32 becomes 16 by 16, while 12 by 8 stays
    // as it is.
    if (std::max(image.width, image.height) > side)
        image = {side, side};
    for (const platform::Pixel& pixel :
         platform::resample(*picture, image.width, image.height, platform::Filter::Lanczos))
        append_straight(image, pixel);
    return image;
}

// Each icon of the sheet is an svg element of its own, drawn on a grid of 16.
Icon from_sprite(std::string_view name)
{
    static const std::string sheet = asset("/resources/icons/sprite.svg").value_or("");
    // From the id to the end of its opening tag, then to the next closing tag. An unknown id gives
    // npos, and searching from npos gives npos again, so the one check below covers each step.
    const std::size_t start = sheet.find('>', sheet.find(fmt::format("id=\"{}\"", name))),
                      end = sheet.find("</svg>", start);
    if (end == sheet.npos)
        return {};
    return render_svg(
        fmt::format(R"(<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16" viewBox="0 0 16 16">{}</svg>)",
                    sheet.substr(start + 1, end - start - 1)));
}

// Gzip data begins with the bytes 1f 8b, and 8b can't begin a UTF-8 character, so the comparison
// with valid_utf8 keeps compressed SVG from the renderer.
Icon from_data_url(std::string_view url)
{
    const std::string bytes = data_in(url);
    if (!url.starts_with("data:image/svg"))
        return decode_raster(bytes, menu_icon_size);
    // The renderer would also unpack a compressed document, of any size.
    return !bytes.empty() && valid_utf8(bytes) == bytes ? render_svg(bytes) : Icon();
}

} // namespace orvane_yorn::features::shell
