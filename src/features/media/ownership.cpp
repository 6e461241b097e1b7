/*
 * Records which window owns a connection's session and which broadcasts a window has joined. A
 * connection without an entry is free: claim writes one, assert_owner only tests, release and
 * forget remove it. Nothing here locks or talks to the server, so callers send the matching
 * commands themselves.
 */
#include "features/media/ownership.hpp"

#include <fmt/format.h>

namespace orvane_yorn::features::media {

Result<> Ownership::claim(const std::string& connection_id, const std::string& window, std::string_view operation)
{
    Result<> allowed = assert_owner(connection_id, window, operation);
    // Leaves an existing entry alone, so the owner may claim again.
    if (allowed)
        owners.try_emplace(connection_id, window);
    return allowed;
}

Result<> Ownership::assert_owner(const std::string& connection_id, const std::string& window,
                                 std::string_view operation) const
{
    const auto owner = owners.find(connection_id);
    if (owner == owners.end() || owner->second == window)
        return {};
    return fail(
        verbatim(fmt::format("rtc-not-owner: {} rejected — the RTC session of connection {} is owned by another window",
                             operation, connection_id)));
}

void Ownership::release(const std::string& connection_id, const std::string& window)
{
    // A late call from a former owner must not take the session from the present one.
    if (const auto owner = owners.find(connection_id); owner != owners.end() && owner->second == window)
        owners.erase(owner);
}

void Ownership::add_join(const std::string& window, const Join& join)
{
    joins[window].insert(join);
}

void Ownership::remove_join(const std::string& window, const Join& join)
{
    joins[window].erase(join);
}

void Ownership::drop_joins_for(const std::string& connection_id)
{
    // Joins are filed by window, so the connection is looked for under each of them.
    for (auto& [window, own] : joins)
        std::erase_if(own, [&](const Join& join) { return join.connection_id == connection_id; });
}

void Ownership::forget(const std::string& connection_id)
{
    owners.erase(connection_id);
    drop_joins_for(connection_id);
}

std::set<Join> Ownership::take_joins(const std::string& window)
{
    // Takes the set out, so a second call for the same window returns an empty one.
    auto own = joins.extract(window);
    return own ? std::move(own.mapped()) : std::set<Join>();
}

std::vector<std::string> Ownership::owned_by(const std::string& window) const
{
    std::vector<std::string> connections;
    for (const auto& [connection_id, owner] : owners)
        if (owner == window)
            connections.push_back(connection_id);
    return connections;
}

} // namespace orvane_yorn::features::media
