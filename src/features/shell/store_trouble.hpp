#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::shell {

// Much is stored without anybody waiting for it. From now on the user is told of damaged documents, each once, and of
// the first that can't be written.
void report_store_trouble(App& app);

// When the page's own settings are not being saved, the user is told once.
void watch_page_storage(App& app, const desktop::WindowEvent& event);

} // namespace orvane_yorn::features::shell
