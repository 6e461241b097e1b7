#pragma once
#include "features/permissions/readers.hpp"

namespace orvane_yorn::features::permissions {

// The page's commands, for server groups.
Task<Reply> list_members(Ctx ctx, json payload);
Task<Reply> add_member(Ctx ctx, json payload);
Task<Reply> remove_member(Ctx ctx, json payload);

} // namespace orvane_yorn::features::permissions
