#include "session/uplink.hpp"

#include <utility>

namespace orvane_yorn::session {

void UplinkRoute::lead_to(std::string next_tab_id, std::shared_ptr<link::Connection> next)
{
    std::scoped_lock held(lock);
    // The encoder's own end would come too late for these listeners.
    if (owed_end && next != connection)
        connection->send_voice(*std::exchange(owed_end, {}));
    tab_id = std::move(next_tab_id);
    connection.swap(next); // the old one is let go outside the lock
}

void UplinkRoute::send(const std::string& for_tab, protocol::Uplink frame)
{
    // `send_voice` never waits. A copy of the pointer in place of the lock could end the connection on this thread.
    std::scoped_lock held(lock);
    if (!connection || for_tab != tab_id)
        return;
    owed_end = frame.opus.empty() ? std::nullopt : std::optional(protocol::Uplink{{}, frame.whisper});
    connection->send_voice(std::move(frame));
}

} // namespace orvane_yorn::session
