#include "protocol/hash.hpp"

#include "protocol/bytes.hpp"

#include <botan/hash.h>

namespace orvane_yorn::protocol {
namespace {

std::string digest(const char* kind, std::string_view bytes)
{
    return std::string(as_text(Botan::HashFunction::create_or_throw(kind)->process(octets(bytes), bytes.size())));
}

} // namespace

std::string sha1(std::string_view bytes)
{
    return digest("SHA-1", bytes);
}

std::string sha256(std::string_view bytes)
{
    return digest("SHA-256", bytes);
}

std::string sha512(std::string_view bytes)
{
    return digest("SHA-512", bytes);
}

std::string md5(std::string_view bytes)
{
    return digest("MD5", bytes);
}

std::uint32_t crc32(std::string_view bytes)
{
    std::uint32_t sum = 0;
    for (unsigned char byte : digest("CRC32", bytes))
        sum = sum << 8 | byte;
    return sum;
}

} // namespace orvane_yorn::protocol
