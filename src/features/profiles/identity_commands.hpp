#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::profiles::identities {

Reply list(const Ctx& ctx, const json& payload);
Task<Reply> get_active(Ctx ctx, json payload);
Task<Reply> set_active(Ctx ctx, json payload);
Task<Reply> create(Ctx ctx, json payload);
Task<Reply> import_text(Ctx ctx, json payload);
Task<Reply> import_file(Ctx ctx, json payload);
Task<Reply> export_file(Ctx ctx, json payload);
Task<Reply> rename(Ctx ctx, json payload);
Task<Reply> remove(Ctx ctx, json payload);

} // namespace orvane_yorn::features::profiles::identities
