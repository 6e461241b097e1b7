#pragma once
#include <string>

namespace orvane_yorn::desktop {

// Under Wayland a window comes to the front only with a token from where the user has clicked: the panel, a
// notification, another program. The next window that is presented takes it. On the main thread.
void take_activation_token(const std::string& token);

} // namespace orvane_yorn::desktop
