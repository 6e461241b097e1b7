#pragma once
#include "base/json.hpp"
#include "base/row.hpp"

// In these records a count or a loss that is not known is -1.
namespace orvane_yorn::features::info::model {

// The figures of "notifyserverconnectioninfo".
json server_connection_info(const Row& figures);

bool has_connection_stats(const Row& figures);
// From the figures of "notifyconnectioninfo", the client's row and the server's variables.
json client_connection_info(const Row& figures, const Row& client, const Row& variables);
// The same record from the client's row alone; null when that holds no figure.
json partial_client_connection_info(const Row& client, const Row& variables);

} // namespace orvane_yorn::features::info::model
