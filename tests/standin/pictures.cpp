/*
 * Turns small SVG drawings into PNG bytes, all in memory. `portrait` takes its colours and one
 * width from a checksum of the name, fills them into a template and hands that to `png`, so the
 * same name gives the same picture in each run.
 */
#include "standin/pictures.hpp"

#include "base/glib.hpp"
#include "protocol/hash.hpp"

#include <fmt/format.h>
#include <librsvg/rsvg.h>

namespace orvane_yorn::standin {

std::string png(std::string_view shapes, int side)
{
    const std::string text =
        fmt::format(R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64" width="{0}" height="{0}">{1}</svg>)",
                    side, shapes);
    const Ref<RsvgHandle> document(
        rsvg_handle_new_from_data(reinterpret_cast<const guint8*>(text.data()), text.size(), nullptr));
    cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, side, side);
    cairo_t* pen = cairo_create(surface);
    const RsvgRectangle box{0, 0, double(side), double(side)};
    // Shapes that do not parse leave `document` null. Nothing is drawn then, and the caller gets a
    // PNG of a transparent square instead of an error.
    if (document)
        rsvg_handle_render_document(document, pen, &box, nullptr);
    cairo_destroy(pen);
    std::string bytes;
    // The plus turns the lambda into the plain function pointer that cairo takes. Cairo may hand
    // over the picture in several pieces, hence `append`.
    auto append = +[](void* out, const unsigned char* data, unsigned size) {
        static_cast<std::string*>(out)->append(reinterpret_cast<const char*>(data), size);
        return CAIRO_STATUS_SUCCESS;
    };
    cairo_surface_write_to_png_stream(surface, append, &bytes);
    cairo_surface_destroy(surface);
    return bytes;
}

std::string portrait(std::string_view name)
{
    const std::uint32_t dice = protocol::crc32(name);
    constexpr std::string_view skins[] = {"#f3c9a5", "#c98d5f", "#8a5a3c", "#e8b48c"};
    constexpr std::string_view hairs[] = {"#2b2118", "#7a4a22", "#c9a14a", "#8d8d92", "#5b2a1a"};
    // A checksum of 0x01000000 gives hue 136 for the background and 8 for the shoulders, the first
    // skin, the second hair and a hair radius of 16, out of 15 to 19.
    return png(fmt::format(R"svg(<rect width="64" height="64" fill="hsl({0},45%,55%)"/>
        <ellipse cx="32" cy="66" rx="24" ry="17" fill="hsl({1},50%,35%)"/>
        <rect x="26" y="42" width="12" height="14" fill="{2}"/>
        <ellipse cx="32" cy="25" rx="{4}" ry="18" fill="{3}"/>
        <ellipse cx="32" cy="32" rx="13" ry="16" fill="{2}"/>
        <circle cx="27" cy="31" r="1.8" fill="#222"/><circle cx="37" cy="31" r="1.8" fill="#222"/>
        <path d="M27 39 Q32 43 37 39" stroke="#7b2d26" stroke-width="1.6" fill="none" stroke-linecap="round"/>)svg",
                           dice % 360, (dice >> 9) % 360, skins[(dice >> 18) % 4], hairs[(dice >> 20) % 5],
                           15 + (dice >> 24) % 5),
               256);
}

} // namespace orvane_yorn::standin
