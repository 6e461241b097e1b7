#pragma once
#include <cstdint>
#include <string>
#include <string_view>

// Bytes in, bytes out.
namespace orvane_yorn::protocol {

struct Hash {
    const char* name; // Botan's
    std::string operator()(std::string_view bytes) const;
};
inline constexpr Hash sha1{"SHA-1"}, sha256{"SHA-256"}, sha512{"SHA-512"}, md5{"MD5"};
// The check sum of ZIP and PNG.
std::uint32_t crc32(std::string_view bytes);

} // namespace orvane_yorn::protocol
