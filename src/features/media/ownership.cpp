#include "features/media/ownership.hpp"

#include <fmt/format.h>

namespace orvane_yorn::features::media {

Result<> Ownership::claim(const std::string& connection_id, const std::string& window, std::string_view operation)
{
    Result<> allowed = assert_owner(connection_id, window, operation);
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

void Ownership::forget(const std::string& connection_id)
{
    owners.erase(connection_id);
    for (auto& [window, own] : joins)
        std::erase_if(own, [&](const Join& join) { return join.connection_id == connection_id; });
}

} // namespace orvane_yorn::features::media
