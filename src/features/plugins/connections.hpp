#pragma once
#include "features/plugins/bridge.hpp"

namespace orvane_yorn::features::plugins {

// The tab that the plugin names in "connectionId": by its id, or by an address or label that no other tab has. Without
// a name it is the active one.
std::expected<TabRef, Refusal> named_tab(App& app, const json& arguments);
bool names_tab(const json& arguments);

} // namespace orvane_yorn::features::plugins
