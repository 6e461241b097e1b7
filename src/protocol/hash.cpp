/*
 * Computes raw digests with Botan.
 */
#include "protocol/hash.hpp"

#include "protocol/bytes.hpp"

#include <botan/hash.h>

namespace orvane_yorn::protocol {

std::string Hash::operator()(std::string_view bytes) const
{
    return std::string(as_text(Botan::HashFunction::create_or_throw(name)->process(octets(bytes), bytes.size())));
}

std::uint32_t crc32(std::string_view bytes)
{
    // The first digest byte ends up highest: 12 34 56 78 gives 0x12345678.
    std::uint32_t sum = 0;
    for (unsigned char byte : Hash{"CRC32"}(bytes))
        sum = sum << 8 | byte;
    return sum;
}

} // namespace orvane_yorn::protocol
