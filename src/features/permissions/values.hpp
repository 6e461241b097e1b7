#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::permissions {

// The page's commands.
Task<Reply> list_values(Ctx ctx, json payload);
Task<Reply> set_value(Ctx ctx, json payload);
Task<Reply> remove_value(Ctx ctx, json payload);
Task<Reply> copy_values(Ctx ctx, json payload);

} // namespace orvane_yorn::features::permissions
