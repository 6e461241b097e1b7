#include "features/permissions/names.hpp"

namespace orvane_yorn::features::permissions {
namespace {

constexpr std::int64_t grant_bit = 0x8000;

} // namespace

void Names::learn(std::int64_t id, const std::string& name)
{
    if (name.size() > longest_name || !has_room(by_id, id) || !has_room(known, name))
        return;
    by_id[id] = name;
    known.insert(name);
}

std::string Names::of(std::int64_t id) const
{
    if (const auto found = by_id.find(id); found != by_id.end())
        return found->second;
    const auto granted = by_id.find(id & ~grant_bit);
    return granted == by_id.end() ? "" : grant_of(granted->second);
}

std::string Names::grant_of(std::string_view permission) const
{
    const std::string whole = std::string(grant_prefix).append(permission);
    if (known.contains(whole) || !(permission.starts_with("b_") || permission.starts_with("i_")))
        return whole;
    const std::string cut = std::string(grant_prefix).append(permission.substr(2));
    return known.contains(cut) ? cut : whole;
}

std::string Names::granted_by(std::string_view grant) const
{
    const std::string rest(grant.substr(grant_prefix.size()));
    for (const char* kind : {"b_", "i_"})
        if (!known.contains(rest) && known.contains(kind + rest))
            return kind + rest;
    return rest;
}

} // namespace orvane_yorn::features::permissions
