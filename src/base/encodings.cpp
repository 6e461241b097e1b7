/*
 * Turns UTF-16 and Latin-1 bytes into UTF-8 by working out one code point at a time and appending
 * its encoded form, and strips leading byte order marks from text that is UTF-8 already.
 */
#include "base/encodings.hpp"

#include <glib.h>

namespace orvane_yorn {
namespace {

void append(std::string& text, gunichar code)
{
    char bytes[6];
    text.append(bytes, g_unichar_to_utf8(code, bytes));
}

} // namespace

DecodedText from_utf16(std::string_view bytes, std::endian order)
{
    // The offset of the high byte within a unit: 1 in little-endian order, 0 in big-endian.
    const std::size_t count = bytes.size() / 2, high_byte = order == std::endian::little;
    auto unit = [&](std::size_t at) -> gunichar {
        // Reading past the end gives 0, which is no low surrogate, so a high one in last place
        // counts as unpaired.
        return at < count ? guchar(bytes[2 * at + high_byte]) << 8 | guchar(bytes[2 * at + 1 - high_byte]) : 0;
    };
    DecodedText decoded;
    for (std::size_t at = 0; at < count; ++at) {
        gunichar code = unit(at);
        if ((code & 0xfc00) == 0xd800 && (unit(at + 1) & 0xfc00) == 0xdc00) {
            // D83D DE00 gives 0x10000 + (0x3D << 10 | 0x200) = 0x1F600. The increment consumes the
            // second unit.
            code = 0x10000 + ((code & 0x3ff) << 10 | (unit(++at) & 0x3ff));
        } else if ((code & 0xf800) == 0xd800) {
            code = 0xfffd;
            decoded.whole = false;
        }
        append(decoded.text, code);
    }
    return decoded;
}

std::string from_latin1(std::string_view bytes)
{
    std::string text;
    // Latin-1 bytes equal their code points. The unsigned type keeps 0xE9 from turning negative;
    // it becomes C3 A9.
    for (guchar byte : bytes)
        append(text, byte);
    return text;
}

std::string_view without_byte_order_marks(std::string_view text)
{
    constexpr std::string_view mark = "\uFEFF";
    while (text.starts_with(mark))
        text.remove_prefix(mark.size());
    return text;
}

} // namespace orvane_yorn
