/*
 * Makes the tray picture for each TrayState: the app's icon as it is, two greyed copies of it, or
 * a shaded disc in the talk colour. The disc is computed by sampling: 4 × 4 samples make a grid
 * point, and 2 × 2 grid points make a pixel, which smooths the rim. The functions keep no state
 * and work on four bytes per pixel, opacity last.
 */
#include "features/shell/tray_images.hpp"

#include "base/text.hpp"

#include <cmath>

namespace orvane_yorn::features::shell {
namespace {

using desktop::Rgba;
using Pixel = std::array<double, 4>;

constexpr int side = 32;
// The disc is drawn on a grid of twice the icon's size.
constexpr double centre = 31.5, radius = 25.6;

std::uint8_t as_byte(double value)
{
    // Clamped before the conversion, which is undefined for a double that doesn't fit into a byte.
    return std::uint8_t(std::clamp(std::round(value), 0.0, 255.0));
}

// Replaces the colours by their weighted brightness and keeps the opacity. White at 0.55 gives
// 140.25, stored as 140.
Rgba greyed(Rgba image, double brightness)
{
    for (auto pixel = image.rgba.begin(); pixel != image.rgba.end(); pixel += 4)
        if (pixel[3] != 0)
            std::fill_n(pixel, 3, as_byte((0.299 * pixel[0] + 0.587 * pixel[1] + 0.114 * pixel[2]) * brightness));
    return image;
}

// Darker toward the bottom and the rim, with a highlight at the upper left.
Pixel sample(std::string_view colour, double x, double y)
{
    // 0 at the centre and 1 at the rim; beyond it the sample is fully transparent.
    const double out = std::hypot(x - centre, y - centre) / radius;
    if (out > 1)
        return {};
    // Gives 0.86 at the centre, 0.78 at the top of the rim and 0.50 at its bottom.
    const double shade = 0.72 + 0.28 * (1 - ((y - centre) / radius + 1) / 2) - 0.22 * out * out;
    const double from_highlight = std::hypot(x - (centre - 0.28 * radius), y - (centre - 0.32 * radius));
    const double highlight = std::pow(std::max(1 - from_highlight / (0.42 * radius), 0.0), 2.8);
    Pixel pixel{0, 0, 0, 255};
    for (int channel = 0; channel < 3; ++channel) {
        // The cast keeps bytes above 127 from turning negative where char is signed.
        const double shaded = std::uint8_t(colour[channel]) * shade;
        pixel[channel] = shaded + (255 - shaded) * highlight * 0.75;
    }
    return pixel;
}

// Of count × count pixels, whose colours weigh as much as they are opaque.
template <typename At> Pixel average(int count, At at)
{
    Pixel sum{};
    for (int row = 0; row < count; ++row)
        for (int column = 0; column < count; ++column) {
            const Pixel pixel = at(column, row);
            // Weighting by opacity keeps clear samples from darkening the rim. One opaque red
            // pixel among three clear ones stays pure red, with an opacity of 255 / 4, rounded to
            // 64.
            for (int channel = 0; channel < 4; ++channel)
                sum[channel] += pixel[3] * (channel < 3 ? pixel[channel] : 1);
        }
    // All samples are clear, and the division below would be by zero.
    if (sum[3] == 0)
        return {};
    return {std::round(sum[0] / sum[3]), std::round(sum[1] / sum[3]), std::round(sum[2] / sum[3]),
            std::round(sum[3] / (count * count))};
}

Rgba disc(std::string_view colour)
{
    auto on_grid = [&](int x, int y) {
        return average(4, [&](int a, int b) { return sample(colour, x + (a + 0.5) / 4, y + (b + 0.5) / 4); });
    };
    Rgba image{side, side};
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x)
            for (double channel : average(2, [&](int a, int b) { return on_grid(2 * x + a, 2 * y + b); }))
                image.rgba.push_back(as_byte(channel));
    return image;
}

} // namespace

Rgba icon_for(const Rgba& base, TrayState state, std::string_view talk_color)
{
    switch (state) {
    case TrayState::Talking:
        // Drops the "#". value() throws on anything but hex digits, so the colour must have been
        // checked before.
        return disc(from_hex(talk_color.substr(1)).value());
    case TrayState::MicrophoneMuted:
        return greyed(base, 0.55);
    case TrayState::SpeakersMuted:
        return greyed(base, 0.4);
    case TrayState::Normal:
        break;
    }
    return base;
}

} // namespace orvane_yorn::features::shell
