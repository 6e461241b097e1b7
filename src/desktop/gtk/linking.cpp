#include "desktop/gtk/linking.hpp"

#include "platform/process.hpp"

#include <dlfcn.h>

namespace orvane_yorn::desktop {

void link_web_view_fast()
{
    // First among their libraries too, as CMakeLists.txt says, where the web view still has it.
    if (void* voice = dlopen("libflite_cmu_time_awb.so.1", RTLD_LAZY | RTLD_NOLOAD)) {
        platform::set_own_variable("LD_PRELOAD");
        dlclose(voice);
    }
}

} // namespace orvane_yorn::desktop
