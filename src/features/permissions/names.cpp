/*
 * Translates a server's permission numbers into names and back, and finds a permission's grant, or
 * a grant's permission, by checking which spelling the server has told.
 */
#include "features/permissions/names.hpp"

namespace orvane_yorn::features::permissions {

void Names::learn(std::int64_t id, const std::string& name)
{
    // Both tables are checked before either is written, so a full one can't leave an entry that is
    // known in one direction only.
    if (name.size() > longest_name || !has_room(by_id, id) || !has_room(by_name, name))
        return;
    by_id[id] = name;
    by_name[name] = id;
}

std::string Names::of(std::int64_t id) const
{
    constexpr std::int64_t grant_bit = 0x8000;
    if (const auto found = by_id.find(id); found != by_id.end())
        return found->second;
    // The number itself had no name, so it may be a grant's. With 5 known and 32773 asked for,
    // clearing 0x8000 leaves 5, and the answer is the grant of 5.
    const auto granted = by_id.find(id & ~grant_bit);
    return granted == by_id.end() ? "" : grant_of(granted->second);
}

std::optional<std::int64_t> Names::number_of(std::string_view name) const
{
    const auto found = by_name.find(name);
    return found == by_name.end() ? std::nullopt : std::optional(found->second);
}

// For i_channel_join_power the whole form ends in i_channel_join_power and the cut one in
// channel_join_power. The cut one is the answer only if it is known and the whole one isn't, so
// with nothing learnt yet the whole one is.
std::string Names::grant_of(std::string_view permission) const
{
    const std::string whole = std::string(grant_prefix).append(permission);
    if (by_name.contains(whole) || !(permission.starts_with("b_") || permission.starts_with("i_")))
        return whole;
    const std::string cut = std::string(grant_prefix).append(permission.substr(2));
    return by_name.contains(cut) ? cut : whole;
}

// The argument has to pass is_grant, since the prefix is cut off unchecked. A rest that isn't
// known as it stands is tried with "b_", then with "i_", and comes back bare if neither is known.
std::string Names::granted_by(std::string_view grant) const
{
    const std::string rest(grant.substr(grant_prefix.size()));
    for (const char* kind : {"b_", "i_"})
        if (!by_name.contains(rest) && by_name.contains(kind + rest))
            return kind + rest;
    return rest;
}

} // namespace orvane_yorn::features::permissions
