// Loaded by the web view's own process, for a fault around devices and for the machine's memory.
//
// Where the watch for devices of GStreamer's PipeWire plugin ends while one is open or others still come and go, the
// process crashes. The web view ends it whenever any device appears or goes, be it a headset. So the page begins it
// once more, before its first look at devices, and it never ends.
//
// A picture or a film of strangers can take more memory than there is. The web view could weigh itself, but stops all
// windows for a moment each time.
#include <algorithm>
#include <chrono>
#include <csignal>
#include <fstream>
#include <gst/gst.h>
#include <thread>
#include <unistd.h>
#include <webkit2/webkit-web-extension.h>

namespace {

void keep_watching()
{
    static bool is_watching = false;
    if (is_watching || !gst_is_initialized())
        return;
    GstDeviceProvider* provider = gst_device_provider_factory_get_by_name("pipewiredeviceprovider");
    is_watching = provider && gst_device_provider_start(provider); // PipeWire may not run yet
}

// In bytes.
std::int64_t most_memory()
{
    constexpr std::int64_t gigabyte = 1 << 30;
    const std::int64_t machine = std::int64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
    return std::clamp(machine / 2, gigabyte, 3 * gigabyte);
}

std::int64_t memory_in_use()
{
    std::int64_t all = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> all >> resident;
    return resident * sysconf(_SC_PAGESIZE);
}

// The program loads its windows anew when this process ends.
void end_when_too_large()
{
    while (memory_in_use() < most_memory())
        std::this_thread::sleep_for(std::chrono::seconds(1));
    kill(getpid(), SIGKILL);
}

void on_new_page(WebKitScriptWorld* world, WebKitWebPage*, WebKitFrame* frame)
{
    if (!webkit_frame_is_main_frame(frame))
        return;
    g_autoptr(JSCContext) context = webkit_frame_get_js_context_for_script_world(frame, world);
    g_autoptr(JSCValue) function =
        jsc_value_new_functionv(context, nullptr, G_CALLBACK(keep_watching), nullptr, nullptr, G_TYPE_NONE, 0, nullptr);
    jsc_context_set_value(context, "yornKeepWatchingDevices", function);
}

} // namespace

extern "C" G_MODULE_EXPORT void webkit_web_extension_initialize(WebKitWebExtension*)
{
    std::thread(end_when_too_large).detach();
    g_signal_connect(webkit_script_world_get_default(), "window-object-cleared", G_CALLBACK(on_new_page), nullptr);
}
