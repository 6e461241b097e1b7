#pragma once
#include "runtime/pool.hpp"
#include "runtime/task.hpp"

namespace orvane_yorn::platform {

// Other clients' links are understood on the command line, but not taken away from them.
inline constexpr std::array<std::string_view, 4> desktop_schemes = {"oynserver", "orv2server", "dvk2server",
                                                                    "zizodezir"};

// Makes this program the desktop's handler of these links. A failure is logged.
Task<> register_schemes(Pool* pool);

} // namespace orvane_yorn::platform
