#pragma once
#include "features/feature.hpp"

// Tray, quitting, log file, reports and news.
namespace orvane_yorn::features::shell {

extern const Feature feature;

// Leaves the servers, writes out what is pending and ends the process.
void quit_now(App& app);

} // namespace orvane_yorn::features::shell
