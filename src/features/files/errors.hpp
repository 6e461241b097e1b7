#pragma once
#include "base/result.hpp"

namespace orvane_yorn::features::files {

// Not what the server has refused.
bool is_of_data_connection(const Error& error);
// Another try may succeed.
bool is_retryable(const Error& error);

} // namespace orvane_yorn::features::files
