#pragma once

namespace orvane_yorn::desktop {

// The web view's processes are linked a quarter sooner. Only while no other thread reads the environment.
void link_web_view_fast();

} // namespace orvane_yorn::desktop
