#pragma once
#include "session/tab.hpp"

namespace orvane_yorn::features::info::model {

// What the information panel shows of the client node "u-7"; null when there is no such client in view.
// `forum` is the address that has the badges' pictures; "" leaves them without.
json user_info(const session::Tab& tab, const std::string& node, std::int64_t now_seconds, const std::string& forum);
// Lays over that record what only fresh answers carry.
json detailed_user_info(json record, const Row& reply, std::optional<double> measured_ping, const session::Tab& tab);

} // namespace orvane_yorn::features::info::model
