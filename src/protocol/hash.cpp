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

} // namespace orvane_yorn::protocol
