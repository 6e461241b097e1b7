#pragma once
#include "features/feature.hpp"

// What a server knows about itself, its channels and its clients.
namespace orvane_yorn::features::info {

extern const Feature feature;

// All that the server knows of exactly this client. The question is sent at once.
Task<Result<Row>> client_row(Tab& tab, std::int64_t client_id);

} // namespace orvane_yorn::features::info
