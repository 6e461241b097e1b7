#pragma once
#include <bit>
#include <string>
#include <string_view>

namespace orvane_yorn {

struct DecodedText {
    std::string text;
    bool whole = true; // false when an unpaired surrogate had to be replaced
};

// An odd last byte is dropped.
DecodedText from_utf16(std::string_view bytes, std::endian order);
std::string from_latin1(std::string_view bytes);

std::string_view without_byte_order_marks(std::string_view text);

} // namespace orvane_yorn
