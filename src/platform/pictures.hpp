#pragma once
#include "base/glib.hpp"
#include "base/result.hpp"
#include "platform/picture_reader.hpp"

#include <array>
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <vector>

// Photos and drawings as dots. Work for the pool.
namespace orvane_yorn::platform {

// Red, green, blue and alpha, each up to 255. The colours are multiplied with the alpha, so that what is transparent
// lends no colour to its neighbours.
using Pixel = std::array<float, 4>;

// With four channels. A larger one is made to fit into a square of that side while it is read, and of a moving one it
// is the first frame.
Result<Ref<GdkPixbuf>> decode_picture(const Picture& picture, int longest_side);

// As JPEG or, without a quality, as PNG, which keeps what is transparent. "" when it can't be written.
std::string encode_picture(GdkPixbuf* picture, std::optional<int> jpeg_quality = {});

// As JPEG, or as PNG when parts are transparent.
std::string encode_briefly(GdkPixbuf* picture);

// As WebP, which takes less room than either; "" when it can't be written.
std::string encode_webp(GdkPixbuf* picture, float quality);

enum class Filter { Lanczos, CatmullRom };

// In rows, from the top left. A picture that has this size already is only converted.
std::vector<Pixel> resample(GdkPixbuf* source, int width, int height, Filter filter);

// As it was before the multiplication.
std::array<std::uint8_t, 4> straight(const Pixel& pixel);

} // namespace orvane_yorn::platform
