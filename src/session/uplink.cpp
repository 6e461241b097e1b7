#include "session/uplink.hpp"

#include <utility>

namespace orvane_yorn::session {

void UplinkRoute::lead_to(std::string next_tab_id, std::shared_ptr<link::Connection> next, bool whisper_allowed)
{
    std::scoped_lock held(lock);
    // The encoder's own end would come too late for these listeners.
    if (owed_end && (next != connection || (owed_end->whisper && !whisper_allowed)))
        connection->send_voice(*std::exchange(owed_end, {}));
    tab_id = std::move(next_tab_id);
    connection.swap(next); // the old one is let go outside the lock
    may_whisper = whisper_allowed;
}

void UplinkRoute::end_burst()
{
    std::scoped_lock held(lock);
    burst_tab_id.reset();
}

void UplinkRoute::send(protocol::Uplink frame)
{
    // `send_voice` never waits. A copy of the pointer in place of the lock could end the connection on this thread.
    std::scoped_lock held(lock);
    const bool passes = !frame.whisper || (may_whisper && burst_tab_id.value_or(tab_id) == tab_id);
    if (!frame.whisper || frame.opus.empty())
        burst_tab_id.reset();
    else if (!burst_tab_id)
        burst_tab_id = tab_id;
    if (!connection || !passes)
        return;
    owed_end = frame.opus.empty() ? std::nullopt : std::optional(protocol::Uplink{{}, frame.whisper});
    connection->send_voice(std::move(frame));
}

} // namespace orvane_yorn::session
