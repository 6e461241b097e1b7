#pragma once
#include <cstdint>
#include <string>
#include <string_view>

// Bytes in, bytes out.
namespace orvane_yorn::protocol {

std::string sha1(std::string_view bytes);
std::string sha256(std::string_view bytes);
std::string sha512(std::string_view bytes);
std::string md5(std::string_view bytes);
// The check sum of ZIP and PNG.
std::uint32_t crc32(std::string_view bytes);

} // namespace orvane_yorn::protocol
