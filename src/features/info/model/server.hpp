#pragma once
#include "base/json.hpp"
#include "link/command.hpp"

namespace orvane_yorn::features::info::model {

// The server editor's record: 42 properties under the server's own names.
json editable_server_properties(const Row& variables, const std::string& fallback_name);
// The way back, for "serveredit". An empty password leaves the server's as it is.
Result<link::Parameters> server_edit_params(const json& form);

} // namespace orvane_yorn::features::info::model
