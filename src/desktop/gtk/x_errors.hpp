#pragma once

namespace orvane_yorn::desktop {

// Under X11 others can destroy a window of ours while we still speak of it, and the screen can go at any moment.
// Neither ends the program at once any more. GTK is started.
void outlast_x_errors();

} // namespace orvane_yorn::desktop
