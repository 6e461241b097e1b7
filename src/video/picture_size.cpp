/*
 * Reads width and height straight from the compressed headers, with no decoder involved. VP8 has
 * them at fixed bytes; for H.264, h264_size walks through the list of sets and size_in reads each
 * one bit by bit. There, fields have no fixed place, so even those nobody needs must be read in
 * their order, or all that follow would be misread. Bytes beyond the end count as 0, so cut-off
 * input yields some number instead of a read outside.
 */
#include "video/picture_size.hpp"

#include <algorithm>
#include <set>
#include <string>

namespace orvane_yorn::video {
namespace {

std::uint64_t byte(std::string_view bytes, std::size_t at)
{
    // char may be signed; without the cast a byte from 0x80 up would fill the higher bits with
    // ones.
    return at < bytes.size() ? static_cast<unsigned char>(bytes[at]) : 0;
}

// Bits of a parameter set. What lies beyond the end counts as 0.
class Bits {
public:
    explicit Bits(std::string_view escaped)
    {
        int zeros = 0;
        for (char c : escaped) {
            const bool only_separates = zeros >= 2 && c == 3; // or the zeros would look like a start
            if (!only_separates)
                bytes += c;
            // A dropped 3 also resets the count: 0 0 3 0 0 3 1 becomes 0 0 0 0 1.
            zeros = c == 0 ? zeros + 1 : 0;
        }
    }

    std::uint64_t take(int count)
    {
        std::uint64_t number = 0;
        for (; count > 0; --count, ++at)
            number = number << 1 | (byte(bytes, at / 8) >> (7 - at % 8) & 1);
        return number;
    }
    // As many zeros as there are digits behind the first 1.
    std::uint64_t number()
    {
        int zeros = 0;
        // Bits 00101 are two zeros, the 1, then 01: 3 + 1 = 4. The limit of 32 ends the search
        // where only zeros are left, as beyond the end.
        while (zeros < 32 && take(1) == 0)
            ++zeros;
        return (std::uint64_t(1) << zeros) - 1 + take(zeros);
    }
    std::int64_t signed_number()
    {
        const auto code = std::int64_t(number());
        // Codes 1, 2, 3, 4 stand for 1, -1, 2, -2.
        return code % 2 ? (code + 1) / 2 : -code / 2;
    }

private:
    std::string bytes;
    std::size_t at = 0;
};

void skip_scaling_list(Bits& bits, int size)
{
    std::int64_t last = 8, next = 8;
    for (int index = 0; index < size; ++index) {
        // After a 0 the list has no more numbers in the stream, so the remaining rounds read
        // nothing.
        if (next != 0)
            next = (last + bits.signed_number() + 256) % 256;
        last = next == 0 ? last : next;
    }
}

void skip_colours(Bits& bits)
{
    constexpr std::uint64_t separate = 3;
    const std::uint64_t chroma = bits.number();
    if (chroma == separate)
        bits.take(1);
    bits.number(); // depths
    bits.number();
    bits.take(1);
    if (!bits.take(1))
        return;
    for (int list = 0; list < (chroma == separate ? 12 : 8); ++list)
        if (bits.take(1))
            skip_scaling_list(bits, list < 6 ? 16 : 64);
}

void skip_order(Bits& bits)
{
    const std::uint64_t type = bits.number();
    if (type == 0)
        bits.number();
    if (type != 1)
        return;
    bits.take(1);
    bits.number();
    bits.number();
    // The limit keeps a nonsensical count from holding the loop for long.
    for (std::uint64_t left = std::min<std::uint64_t>(bits.number(), 255); left > 0; --left)
        bits.number();
}

PictureSize size_in(std::string_view set)
{
    static const std::set<std::uint64_t> with_colours = {100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135};
    constexpr std::size_t longest = 1024;
    if (set.size() < 4)
        return {};
    Bits bits(set.substr(4, longest));
    bits.number();
    // Only these profiles have the section; skipping it for others would shift every later field.
    if (with_colours.contains(byte(set, 1)))
        skip_colours(bits);
    bits.number();
    skip_order(bits);
    bits.number();
    bits.take(1);
    constexpr std::uint64_t block = 16;
    // Blocks less one: 119 and 67 give 1920 x 1088. With fields in halves, 33 gives 544, doubled
    // to 1088. Cropping isn't subtracted.
    const std::uint64_t width = (bits.number() + 1) * block, height = (bits.number() + 1) * block;
    const bool in_halves = bits.take(1) == 0;
    return {width, in_halves ? 2 * height : height};
}

} // namespace

PictureSize vp8_size(std::string_view frame)
{
    const bool is_key = frame.size() >= 10 && (byte(frame, 0) & 1) == 0;
    if (!is_key)
        return {};
    // The upper two bits of each pair are not part of the size: bytes 0x80 0x42 give 640.
    return {(byte(frame, 6) | byte(frame, 7) << 8) & 0x3fff, (byte(frame, 8) | byte(frame, 9) << 8) & 0x3fff};
}

PictureSize h264_size(std::string_view sets)
{
    // A picture may go by any of them.
    PictureSize size{};
    std::size_t at = 6;
    for (std::uint64_t left = byte(sets, 5) & 31; left > 0 && at < sets.size(); --left) {
        const std::uint64_t length = byte(sets, at) << 8 | byte(sets, at + 1);
        const PictureSize next = size_in(sets.substr(std::min(at + 2, sets.size()), length));
        // The first readable size stays unless a later set is too large, so one such set is enough
        // to be noticed.
        if (size == PictureSize() || is_too_large(next))
            size = next;
        at += 2 + length;
    }
    return size;
}

bool is_too_large(PictureSize size)
{
    constexpr std::uint64_t most_pixels = 4096 * 2304, longest_side = 8192;
    // The sides are tested first, so the product is only formed from numbers too small to
    // overflow. 4096 x 2304 itself still passes.
    return std::max(size.first, size.second) > longest_side || size.first * size.second > most_pixels;
}

} // namespace orvane_yorn::video
