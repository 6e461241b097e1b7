#pragma once
#include "base/json.hpp"
#include "base/text.hpp"
#include "identity/identity.hpp"

namespace orvane_yorn::features::profiles::identities {

inline constexpr std::uint8_t least_level = 8;
inline constexpr std::string_view imported_name = "Importierte Identität";
inline constexpr std::string_view default_name = "Standard Identität";

// One record of "identities.json".
struct StoredIdentity {
    std::string id;
    std::string name;
    std::string private_key;
    std::uint32_t security_level = 0;
    std::optional<std::uint64_t> key_offset;
    std::optional<std::string> unique_id;
    std::optional<bool> is_default;
    json extra = json::object(); // keys that other versions wrote

    bool operator==(const StoredIdentity&) const = default;
};

// Nothing when it has no id or a member of a wrong type.
std::optional<StoredIdentity> read_record(const json& value);
json to_value(const StoredIdentity& record);
// For the page: without the private key.
json page_view(const StoredIdentity& record);

// Under a new id.
StoredIdentity record_of(const identity::Identity& identity, std::string name);
StoredIdentity fresh_identity(std::string name);

// Fills in what can be derived from the key: offset, level and unique id.
void complete(StoredIdentity& record);

// The text trimmed, or the fall-back when nothing is left of it.
inline std::string non_empty(std::string_view text, std::string_view fall_back)
{
    return first_inked({text, fall_back});
}

} // namespace orvane_yorn::features::profiles::identities
