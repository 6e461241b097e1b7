#pragma once
#include <string>

namespace orvane_yorn::desktop {

// The user has clicked outside our windows: in the panel, on a notification, or to start the program once more. A
// desktop holds back windows that show without anybody's wish, so it has to know. `token` came with the click, under
// Wayland. The next window that is presented takes it. On the main thread.
void note_outside_click(const std::string& token = "");

} // namespace orvane_yorn::desktop
