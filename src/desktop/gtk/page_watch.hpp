#pragma once
#include "runtime/wait.hpp"

#include <webkit2/webkit2.h>

namespace orvane_yorn::desktop {

// Calls it once the page has done all that it was told before, or has ended.
void when_it_answers(WebKitWebView* page, Job job);

// All windows share one process and one thread. When that thread doesn't answer for long, the process is ended; each
// window then loads its page anew, as after a crash. Runs until the program ends.
Task<> watch_page(std::function<WebKitWebView*()> main_view);

} // namespace orvane_yorn::desktop
