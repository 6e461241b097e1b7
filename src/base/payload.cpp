/*
 * Reads typed values out of JSON whose shape isn't known beforehand. The readers find their value
 * through member(), which gives a shared null for a missing name, then check its type and answer
 * nothing or a default when it doesn't fit. parse_payload() prepares the tree: pack_bytes() turns
 * its byte members into binary values, which payload_bytes() later copies out whole.
 */
#include "base/payload.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

namespace orvane_yorn {
namespace {

// The value must be a string already, since get_ref fails on other types. The view points into
// that string and lasts no longer than it.
std::string_view trimmed_text(const json& value)
{
    return trim(value.get_ref<const std::string&>());
}

std::optional<std::uint64_t> non_negative(const json& value)
{
    // A positive number may be stored as signed or unsigned, so both kinds are tested.
    if (value.is_number_unsigned() || (value.is_number_integer() && value.get<std::int64_t>() >= 0))
        return value.get<std::uint64_t>();
    return {};
}

std::optional<std::int64_t> node_id(const json& value, std::string_view prefix)
{
    // An unsigned value above INT64_MAX would turn negative in the cast, so it gives nothing.
    // Negative numbers count as 0 in this test and pass.
    if (value.is_number_integer() && non_negative(value).value_or(0) <= INT64_MAX)
        return value.get<std::int64_t>();
    if (!value.is_string())
        return {};
    std::string_view digits = trimmed_text(value);
    // Repeated prefixes go too: "ch-ch-7" is read as 7. An empty prefix would keep this loop
    // running forever.
    while (digits.starts_with(prefix))
        digits.remove_prefix(prefix.size());
    return parse_integer(digits);
}

void pack_bytes(json& value)
{
    if (!value.is_structured())
        return;
    if (auto packed = value.is_object() ? value.find("__bytes") : value.end(); packed != value.end()) {
        // The bytes are copied out before the member they come from is overwritten. Malformed
        // base64 becomes an empty binary value.
        const std::string bytes = packed->is_string() ? from_base64(packed->get_ref<const std::string&>()).value_or("")
                                                      : payload_bytes(value, bare);
        *packed = json::binary({bytes.begin(), bytes.end()});
        return;
    }
    for (json& inner : value)
        pack_bytes(inner);
}

} // namespace

const json& member(const json& payload, std::string_view name)
{
    static const json none;
    // Compared by address, not by content: bare has no data, so the literal "" still asks for a
    // member with an empty name.
    if (name.data() == bare.data())
        return payload;
    auto found = payload.find(name);
    return found == payload.end() ? none : *found;
}

std::string text(const json& payload, std::string_view name)
{
    return opt_text(payload, name).value_or("");
}

std::optional<std::string> opt_text(const json& payload, std::string_view name)
{
    const json& value = member(payload, name);
    return value.is_string() ? std::optional(value.get<std::string>()) : std::nullopt;
}

std::string plain_text(const json& payload, std::string_view name)
{
    const json& value = member(payload, name);
    // A missing member arrives as null, so it gives "" and not the word null.
    return value.is_string() || value.is_null() ? text(payload, name) : to_text(value);
}

std::string id_text(const json& payload, std::string_view name)
{
    return text(payload, payload.is_string() ? bare : name);
}

std::optional<std::int64_t> integer(const json& payload, std::string_view name)
{
    const json& value = member(payload, name);
    // An unsigned value too large for the result is held to INT64_MAX instead of wrapping to a
    // negative one.
    if (value.is_number_integer())
        return non_negative(value).value_or(0) > INT64_MAX ? INT64_MAX : value.get<std::int64_t>();
    if (value.is_number())
        return saturate(value.get<double>());
    return value.is_string() ? parse_integer(trimmed_text(value)) : std::nullopt;
}

std::optional<double> number(const json& payload, std::string_view name)
{
    const json& value = member(payload, name);
    if (value.is_number())
        return value.get<double>();
    return value.is_string() ? parse_decimal(trimmed_text(value)) : std::nullopt;
}

std::optional<bool> opt_boolean(const json& payload, std::string_view name)
{
    const json& value = member(payload, name);
    return value.is_boolean() ? std::optional(value.get<bool>()) : std::nullopt;
}

bool boolean(const json& payload, std::string_view name, bool otherwise)
{
    return opt_boolean(payload, name).value_or(otherwise);
}

std::optional<std::int64_t> channel_id(const json& payload, std::string_view name)
{
    return node_id(member(payload, name), "ch-");
}

std::optional<std::int64_t> client_id(const json& payload, std::string_view name)
{
    return node_id(member(payload, name), "u-");
}

void add_known(json& object, const json& members)
{
    // false and null are kept. A member that is passed over leaves an older one of that name in
    // place.
    for (const auto& [name, value] : members.items())
        if (value != "" && value != 0)
            object[name] = value;
}

std::optional<json> parse_payload(std::string_view text)
{
    std::optional<json> payload = parse_json(text);
    // The search spares ordinary payloads a walk through the whole tree.
    if (payload && text.contains("\"__bytes\""))
        pack_bytes(*payload);
    return payload;
}

std::string payload_bytes(const json& payload, std::string_view name)
{
    const json& value = member(payload, name);
    if (const json& packed = member(value, "__bytes"); packed.is_binary())
        return {packed.get_binary().begin(), packed.get_binary().end()};
    std::string bytes;
    // The bounds admit every non-negative integer, of which the low eight bits are kept: 321
    // becomes 65, "A".
    for (std::uint64_t byte : id_list(value, value.is_object() ? "__bytes" : bare, 0, UINT64_MAX))
        bytes += char(byte);
    return bytes;
}

// Both bounds are inclusive. Entries that don't fit are dropped, so places in the result may
// differ from those in the list.
std::vector<std::uint64_t> id_list(const json& payload, std::string_view name, std::uint64_t least, std::uint64_t most)
{
    std::vector<std::uint64_t> ids;
    if (const json& list = member(payload, name); list.is_array())
        for (const json& entry : list)
            if (auto id = non_negative(entry); id && *id >= least && *id <= most)
                ids.push_back(*id);
    return ids;
}

} // namespace orvane_yorn
