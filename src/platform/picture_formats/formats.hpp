/*
 * Declares the readers of the picture formats and gives them what they share: conversions between
 * numbers and bytes in either order, and a cursor over the file's bytes. `Source` only moves a
 * view along, so the bytes must outlive it and all that it hands out.
 */
#pragma once
#include "platform/picture_reader.hpp"

#include <algorithm>
#include <array>

// One file for each format; each gives nothing for the others.
namespace orvane_yorn::platform {

std::optional<Picture> read_png(std::string_view bytes, Frames wanted);
std::optional<Picture> read_jpeg(std::string_view bytes, Frames wanted);
std::optional<Picture> read_gif(std::string_view bytes, Frames wanted);
std::optional<Picture> read_webp(std::string_view bytes, Frames wanted);

// The bytes 1 and 2 give 258. Of more than four bytes only the last four count.
inline std::uint32_t big(std::string_view bytes)
{
    std::uint32_t number = 0;
    for (unsigned char byte : bytes)
        number = number << 8 | byte;
    return number;
}

inline std::uint32_t little(std::string_view bytes)
{
    std::uint32_t number = 0;
    for (std::size_t at = bytes.size(); at > 0; --at)
        number = number << 8 | static_cast<unsigned char>(bytes[at - 1]);
    return number;
}

inline std::string as_big(std::uint32_t number)
{
    return {char(number >> 24), char(number >> 16), char(number >> 8), char(number)};
}

// 258 in two bytes gives 2, then 1. `count` may be four at most, as a shift by 32 is undefined.
inline std::string as_little(std::uint32_t number, int count)
{
    std::string bytes;
    for (int index = 0; index < count; ++index)
        bytes += char(number >> 8 * index);
    return bytes;
}

// What is still to be read of a file.
struct Source {
    std::string_view rest;

    // Shorter at the end of the file.
    std::string_view take(std::size_t count)
    {
        const std::string_view taken = rest.substr(0, count);
        rest.remove_prefix(taken.size());
        return taken;
    }
    int byte()
    {
        const std::string_view taken = take(1);
        // The cast keeps a byte of 255 apart from the -1 that marks the end.
        return taken.empty() ? -1 : static_cast<unsigned char>(taken[0]);
    }
};

} // namespace orvane_yorn::platform
