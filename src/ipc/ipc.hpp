#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::ipc {

// One page call: checks who calls, finds the call's tab and runs the command's handler.
Task<Reply> route(App* app, std::string window, std::string channel, json payload);

} // namespace orvane_yorn::ipc
