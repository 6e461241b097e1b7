#pragma once
#include "features/feature.hpp"

// Problem reports and feature requests.
namespace orvane_yorn::features::shell {

extern const Commands report_commands;

void open_logs_folder(App& app);

} // namespace orvane_yorn::features::shell
