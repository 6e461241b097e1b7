#include "qlz/qlz.hpp"

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <utility>

// header:  flags u8, packed size (with the header), plain size; both u8 or both u32. All numbers are little-endian.
// body:    groups of a control word u32 and 31 items, one for each of its low bits: 0 a byte as it is, 1 a copy.
// copy:    u16 of slot << 4 | length - 2, or with 0 in those four bits and the length in a third byte.
// A copy names no place but a slot in a table that both sides keep: where three bytes of that hash last stood.
namespace orvane_yorn::qlz {
namespace {

constexpr std::uint8_t is_compressed = 0x01, has_long_header = 0x02, level_one = 0x44;
constexpr std::size_t long_header_from = 216;
constexpr std::size_t shortest_body = 9;
constexpr std::size_t items_in_group = 31;
constexpr std::size_t shortest_copy = 3, longest_short_copy = 17, longest_copy = 255;
// Other decoders read and write whole words, and rely on an end without copies.
constexpr std::size_t no_copy_starts_in_last = 10, no_copy_reaches_last = 4;

using Table = std::array<std::uint32_t, 4096>;

std::uint32_t little(std::string_view bytes, std::size_t at, std::size_t width)
{
    std::uint32_t value = 0;
    while (width-- > 0)
        value = value << 8 | static_cast<std::uint8_t>(bytes[at + width]);
    return value;
}

void append_little(std::string& bytes, std::size_t value, std::size_t width)
{
    for (; width > 0; --width, value >>= 8)
        bytes += static_cast<char>(value);
}

std::uint32_t slot_at(std::string_view text, std::size_t at)
{
    const std::uint32_t three = little(text, at, 3);
    return (three >> 12 ^ three) & 0xfff;
}

class Packer {
public:
    explicit Packer(std::string_view plain)
        : plain(plain)
    {
    }

    // Nothing when it turns out not to be worth it.
    std::optional<std::string> pack()
    {
        for (; at < plain.size(); ++items) {
            const bool may_copy = at + no_copy_starts_in_last < plain.size();
            if (items % items_in_group == 0) {
                if (may_copy && at > plain.size() / 2 && body.size() > at - at / 32)
                    return {};
                control_at = body.size();
                append_little(body, 1u << items_in_group, 4);
            }
            if (!may_copy || !put_copy()) {
                body += plain[at++];
                ++bytes_since_copy;
            }
        }
        body.resize(std::max(body.size(), shortest_body));
        return std::move(body);
    }

private:
    // The reader enters a place only once it has all three bytes. So it can't know a place just behind, unless this
    // is a run of one byte, where an earlier place gives the same.
    bool reader_knows(std::size_t from) const
    {
        return at - from >= shortest_copy
            || (at - from == 1 && bytes_since_copy >= 3 && at > 3
                && plain.substr(at - 3, 7).find_first_not_of(plain[at]) == plain.npos);
    }

    bool put_copy()
    {
        const std::uint32_t slot = slot_at(plain, at);
        const std::size_t from = std::exchange(table[slot], at);
        if (from == 0 || plain.substr(from, shortest_copy) != plain.substr(at, shortest_copy) || !reader_knows(from))
            return false;
        const std::size_t most = std::min(longest_copy, plain.size() - no_copy_reaches_last - at);
        std::size_t length = shortest_copy;
        while (length < most && plain[from + length] == plain[at + length])
            ++length;
        if (length <= longest_short_copy)
            append_little(body, slot << 4 | (length - 2), 2);
        else
            append_little(body, slot << 4 | length << 16, 3);
        const std::size_t bit = items % items_in_group;
        body[control_at + bit / 8] |= static_cast<char>(1 << bit % 8);
        at += length;
        bytes_since_copy = 0;
        return true;
    }

    const std::string_view plain;
    std::string body;
    Table table{};
    std::size_t at = 0, items = 0, control_at = 0, bytes_since_copy = 0;
};

class Unpacker {
public:
    Unpacker(std::string_view body, std::size_t size)
        : body(body)
        , size(size)
    {
    }

    std::optional<std::string> unpack()
    {
        plain.reserve(std::min(size, body.size() * longest_copy));
        std::uint32_t control = 0;
        for (std::size_t items = 0; plain.size() < size && at <= body.size(); ++items, control >>= 1) {
            if (items % items_in_group == 0)
                control = take(4);
            if (!(control & 1))
                put_byte();
            else if (!put_copy())
                return {};
        }
        if (at > body.size() || body.size() > std::max(at, shortest_body))
            return {};
        return std::move(plain);
    }

private:
    // Past the end it gives 0, and `at` tells.
    std::uint32_t take(std::size_t width)
    {
        at += width;
        return at <= body.size() ? little(body, at - width, width) : 0;
    }

    void enter_places_before(std::size_t end)
    {
        for (; entered < end; ++entered)
            table[slot_at(plain, entered)] = entered + 1;
    }

    void put_byte()
    {
        plain += static_cast<char>(take(1));
        if (plain.size() >= shortest_copy)
            enter_places_before(plain.size() - 2);
    }

    bool put_copy()
    {
        const std::uint32_t item = take(2), place = table[item >> 4];
        const std::size_t length = item & 15 ? (item & 15) + 2 : take(1), start = plain.size();
        if (place == 0 || length < shortest_copy || length > size - start)
            return false;
        // Byte by byte: a copy may overlap what it writes.
        for (std::size_t done = 0; done < length; ++done)
            plain += plain[place - 1 + done];
        enter_places_before(start + 1);
        entered = plain.size();
        return true;
    }

    const std::string_view body;
    const std::size_t size;
    std::string plain;
    Table table{}; // places from 1; 0 is an empty slot
    std::size_t at = 0, entered = 0;
};

} // namespace

std::string compress(std::string_view plain)
{
    const std::optional<std::string> packed = Packer(plain).pack();
    const std::string_view body = packed ? *packed : plain;
    const std::size_t width = plain.size() < long_header_from ? 1 : 4;
    std::string whole(1,
                      static_cast<char>(level_one | (packed ? is_compressed : 0) | (width > 1 ? has_long_header : 0)));
    append_little(whole, 1 + 2 * width + body.size(), width);
    append_little(whole, plain.size(), width);
    return whole += body;
}

Result<std::string> decompress(std::string_view packed, std::size_t most)
{
    const std::uint8_t flags = packed.empty() ? 0 : packed[0];
    const std::size_t width = flags & has_long_header ? 4 : 1;
    if ((flags & ~(is_compressed | has_long_header)) != level_one || packed.size() < 1 + 2 * width
        || little(packed, 1, width) != packed.size())
        return fail(verbatim("malformed header"));
    const std::size_t size = little(packed, 1 + width, width);
    if (size > most)
        return fail(verbatim("too large"));
    const std::string_view body = packed.substr(1 + 2 * width);
    std::optional<std::string> plain = flags & is_compressed ? Unpacker(body, size).unpack() : std::string(body);
    if (!plain || plain->size() != size)
        return fail(verbatim("malformed data"));
    return std::move(*plain);
}

} // namespace orvane_yorn::qlz
