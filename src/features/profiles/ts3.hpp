#pragma once
#include "identity/identity.hpp"

// The identity file of TeamSpeak 3:
//     [Identity]
//     id=NAME
//     identity="OFFSETVbase64 of the obfuscated private-key text"
//     nickname=NAME
namespace orvane_yorn::features::profiles::ts3 {

std::string export_ini(std::string_view name, std::string_view private_key, std::uint64_t key_offset);

// UTF-16 when it begins with that byte-order mark, else UTF-8.
std::string decode_file(std::string_view bytes);
// A whole file, its identity string, or a plain private-key text. The answer holds the key in the input's own words.
Result<identity::Identity> parse_input(std::string_view input);
Result<identity::Identity> parse_key(std::string_view private_key);

} // namespace orvane_yorn::features::profiles::ts3
