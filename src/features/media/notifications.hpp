/*
 * Hooks by which the media feature follows a tab's rows and its connection.
 */
#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::media {

void on_row(Tab& tab, const codec::ParsedCommand& item);
void on_connected(App& app, Tab& tab);
void on_lost(App& app, Tab& tab);

} // namespace orvane_yorn::features::media
