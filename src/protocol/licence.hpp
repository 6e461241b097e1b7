#pragma once
#include "base/result.hpp"

#include <optional>
#include <string_view>
#include <vector>

// The newer key agreement, on Ed25519's curve. Points and scalars have 32 bytes; scalars are little-endian.
namespace orvane_yorn::protocol {

// Public, and the default of the setting "licenseRootKey".
inline constexpr std::string_view usual_root_key = "cd0de2aed46345509a7e3cfd8f68b3dc7555b29dccec73cd18750f993812408a";
inline constexpr std::size_t point_size = 32;

struct LicenceBlock {
    std::string key;
    std::int64_t not_before = 0, not_after = 0; // seconds since 1970
    std::string scalar; // what its key is multiplied by
};

Result<std::vector<LicenceBlock>> read_licence(std::string_view bytes);
// The server's key: the root, plus each block's key times its scalar.
Result<std::string> walk_licence(const std::vector<LicenceBlock>& blocks, std::string_view root_key);

std::string random_scalar();
std::string point_of(std::string_view scalar);
// Nothing when the point isn't one of the curve's main group.
std::optional<std::string> multiply(std::string_view scalar, std::string_view point);

// Both ways end here: a hash of the common secret, with alpha and then beta XORed into it.
std::string shared_iv(std::string hash, std::string_view alpha, std::string_view beta);

} // namespace orvane_yorn::protocol
