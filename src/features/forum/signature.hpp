#pragma once
#include <string>
#include <string_view>
#include <vector>

// The forum signs its users' data with RSA.
namespace orvane_yorn::features::forum {

// In either alphabet, with blanks and without padding. "" when it is something else.
std::string from_loose_base64(std::string_view text);

// The PEM blocks of public keys in a text.
std::vector<std::string> public_keys(std::string_view pem);

// Whether one of the keys has signed the text. The signature is loose Base64.
bool verify_signature(const std::vector<std::string>& keys, std::string_view text, std::string_view signature);

} // namespace orvane_yorn::features::forum
