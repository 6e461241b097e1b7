#pragma once
#include "session/tab.hpp"

// A server tells who comes and goes in the channels that the user has subscribed to, and in their own.
namespace orvane_yorn::session {

// To all channels, also to those that are made later; or to none. Sent at once.
Task<Result<Rows>> subscribe_to_all(Tab& tab, bool wanted);
// The server has shown a channel that wasn't there before.
void note_new_channel(Tab& tab, std::int64_t id);

} // namespace orvane_yorn::session
