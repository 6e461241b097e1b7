#pragma once
#include "features/feature.hpp"

// Imports from the earlier client, Orvane 2. Nothing is written into its folder.
namespace orvane_yorn::features::profiles::legacy {

Task<Reply> import_identities(Ctx ctx, json payload);
Task<Reply> import_bookmarks(Ctx ctx, json payload);
Task<Reply> read_contacts(Ctx ctx, json payload);

} // namespace orvane_yorn::features::profiles::legacy
