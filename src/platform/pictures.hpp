#pragma once
#include "base/glib.hpp"

#include <array>
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Photos and drawings as dots. Work for the pool.
namespace orvane_yorn::platform {

// Red, green, blue and alpha, each up to 255. The colours are multiplied with the alpha, so that what is transparent
// lends no colour to its neighbours.
using Pixel = std::array<float, 4>;

// PNG or JPEG, with four channels; null for all else. A few bytes can claim to be gigabytes of pixels, so anything
// with more than `most_pixels` is refused by its header.
Ref<GdkPixbuf> decode_picture(std::string_view bytes, std::int64_t most_pixels);

// As JPEG or, without a quality, as PNG, which keeps what is transparent. "" when it can't be written.
std::string encode_picture(GdkPixbuf* picture, std::optional<int> jpeg_quality = {});

// Made to fit into a square of that side: as JPEG, or as PNG when parts are transparent. "" when it can't be written.
std::string encode_fitting(GdkPixbuf* picture, int longest_side);

enum class Filter { Lanczos, CatmullRom };

// In rows, from the top left. A picture that has this size already is only converted.
std::vector<Pixel> resample(GdkPixbuf* source, int width, int height, Filter filter);

// As it was before the multiplication.
std::array<std::uint8_t, 4> straight(const Pixel& pixel);

} // namespace orvane_yorn::platform
