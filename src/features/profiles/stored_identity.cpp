/*
 * Converts identity records between JSON and StoredIdentity, makes new ones from keys and fills in
 * derived values. Reading checks the types, then sets unknown members aside in extra; writing
 * starts from extra, so they survive a round trip. The page's view is built from the written form,
 * with the private key replaced by a flag.
 */
#include "features/profiles/stored_identity.hpp"

#include "base/number.hpp"
#include "base/payload.hpp"
#include "base/system.hpp"

namespace orvane_yorn::features::profiles::identities {
namespace {

// Offsets use all 64 bits, which a double would round.
std::optional<std::uint64_t> offset_of(const json& value)
{
    // Exact readings come first, and the double is the last resort.
    if (value.is_number_unsigned())
        return value.get<std::uint64_t>();
    if (auto exact = parse_integer<std::uint64_t>(trim(text(value, bare))))
        return exact;
    const double inexact = number(value, bare).value_or(-1);
    // Written as a negation so that NaN is refused along with negative numbers.
    if (!(inexact >= 0))
        return {};
    // Converting a double of 2^64 or more would be undefined, so 1e20 becomes UINT64_MAX. A
    // fraction is cut off: 12.7 gives 12.
    return inexact < 0x1p64 ? std::uint64_t(inexact) : UINT64_MAX;
}

// Null counts as absent for uniqueId and isDefault, but a null name or privateKey makes the record
// unreadable. The level and the offset aren't checked here, since read_record has a fall-back for
// both.
bool has_right_types(const json& value)
{
    auto text_if_there = [&](const char* key) { return !value.contains(key) || value[key].is_string(); };
    const json &unique_id = member(value, "uniqueId"), &is_default = member(value, "isDefault");
    return member(value, "id").is_string() && text_if_there("name") && text_if_there("privateKey")
        && (unique_id.is_null() || unique_id.is_string()) && (is_default.is_null() || is_default.is_boolean());
}

} // namespace

std::optional<StoredIdentity> read_record(const json& value)
{
    if (!has_right_types(value))
        return {};
    // Out-of-range levels are clamped, not refused: -5 becomes 0 and 2^40 becomes UINT32_MAX.
    const std::int64_t level = saturate(number(value, "securityLevel").value_or(0));
    StoredIdentity record{.id = text(value, "id"),
                          .name = text(value, "name"),
                          .private_key = text(value, "privateKey"),
                          .security_level = std::uint32_t(std::clamp<std::int64_t>(level, 0, UINT32_MAX)),
                          .key_offset = offset_of(member(value, "keyOffset")),
                          .unique_id = opt_text(value, "uniqueId"),
                          .is_default = opt_boolean(value, "isDefault"),
                          .extra = value};
    // Each member with a field of its own must be listed here. One left in extra would come back
    // in to_value after its optional field was emptied.
    for (const char* key : {"id", "name", "privateKey", "securityLevel", "keyOffset", "uniqueId", "isDefault"})
        record.extra.erase(key);
    return record;
}

json to_value(const StoredIdentity& record)
{
    json value = record.extra;
    value.update({{"id", record.id},
                  {"name", record.name},
                  {"privateKey", record.private_key},
                  {"securityLevel", record.security_level}});
    // An absent optional leaves its key out instead of writing null.
    if (record.key_offset)
        value["keyOffset"] = *record.key_offset;
    if (record.unique_id)
        value["uniqueId"] = *record.unique_id;
    if (record.is_default)
        value["isDefault"] = *record.is_default;
    return value;
}

json page_view(const StoredIdentity& record)
{
    // Members kept in extra reach the page as well.
    json view = to_value(record);
    view.erase("privateKey");
    view["hasPrivateKey"] = !record.private_key.empty();
    return view;
}

StoredIdentity record_of(const identity::Identity& identity, std::string name)
{
    return {.id = random_uuid(),
            .name = std::move(name),
            .private_key = identity.private_key,
            .security_level = identity.security_level,
            .key_offset = identity.key_offset,
            .unique_id = identity.unique_id};
}

StoredIdentity fresh_identity(std::string name)
{
    return record_of(identity::Identity::from_signing(identity::SigningKey::random(), least_level), std::move(name));
}

// A key that can't be parsed leaves the record untouched. An offset that is already there is kept,
// and only a missing one is searched for.
void complete(StoredIdentity& record)
{
    const Result<identity::Identity> key = identity::Identity::parse(record.private_key);
    if (!key)
        return;
    if (!record.key_offset) {
        // Level 12 takes some 4,000 hashes, about a millisecond.
        const auto target = std::uint8_t(std::clamp<std::uint32_t>(record.security_level, least_level, 12));
        const auto found =
            identity::search_offset(key->public_key, {.target_level = target, .last_offset = 10'000'000});
        // Zero stands in when the search finds nothing, so the offset is set from here on.
        record.key_offset = found ? found->key_offset : 0;
    }
    // The level is computed anew, so a stored number that the offset doesn't bear out is replaced.
    record.security_level = identity::security_bits(key->public_key, *record.key_offset);
    if (record.unique_id.value_or("").empty())
        record.unique_id = key->unique_id;
}

} // namespace orvane_yorn::features::profiles::identities
