#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::shell {

// Much is stored without anybody waiting for it. From now on the user is told of damaged documents, each once, and of
// the first that can't be written.
void report_store_trouble(App& app);

// The page has written settings, or its storage has refused one. If they are not being saved, the user is told once.
Task<Reply> check_page_storage(Ctx ctx, json payload);

} // namespace orvane_yorn::features::shell
