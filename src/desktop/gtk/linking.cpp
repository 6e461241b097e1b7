#include "desktop/gtk/linking.hpp"

#include "platform/process.hpp"

#include <dlfcn.h>

namespace orvane_yorn::desktop {

void link_web_view_fast()
{
    // First among their libraries too, as CMakeLists.txt says, where the web view still has it.
    constexpr const char* voice = "libflite_cmu_time_awb.so.1";
    if (void* loaded = dlopen(voice, RTLD_LAZY | RTLD_NOLOAD)) {
        platform::set_own_variable("LD_PRELOAD", voice);
        dlclose(loaded);
    }
}

} // namespace orvane_yorn::desktop
