// Loaded by the web view's own process, for two faults around cameras and for the machine's memory.
//
// Where the watch for devices of GStreamer's PipeWire plugin ends while a camera is open or devices still come and go,
// the process crashes. The web view ends it whenever any device appears or goes, be it a headset, and with a desktop
// portal also before it opens a camera. So the page begins it once more, before its first look at devices, and it never
// ends.
//
// With a desktop portal the web view never forgets a camera that was unplugged. When it is plugged in again, the page
// freezes for half a minute, waiting for the one that has gone. A change among the microphones makes it look at all
// devices anew, so one appears for a moment when the page looks at devices after one has gone.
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
#include <utility>
#include <webkit2/webkit-web-extension.h>

namespace {

struct Microphone {
    GstDevice device;
};
struct MicrophoneClass {
    GstDeviceClass parent;
};
G_DEFINE_TYPE(Microphone, microphone, GST_TYPE_DEVICE)
void microphone_init(Microphone*) {}
void microphone_class_init(MicrophoneClass*) {}

void show_microphone(GstDeviceProvider* provider)
{
    g_autoptr(GstCaps) caps = gst_caps_new_empty_simple("audio/x-raw");
    g_autoptr(GstStructure) properties = gst_structure_new_empty("properties");
    auto* device = GST_DEVICE(g_object_new(microphone_get_type(), "display-name", "none", "device-class",
                                           "Audio/Source", "caps", caps, "properties", properties, nullptr));
    gst_device_provider_device_add(provider, device);
    gst_device_provider_device_remove(provider, device);
}

bool has_lost_device(GstDeviceProvider* provider)
{
    static GList* known = nullptr;
    GList* before = std::exchange(known, gst_device_provider_get_devices(provider));
    bool is_one_gone = false;
    for (GList* device = before; device; device = device->next)
        is_one_gone |= !g_list_find(known, device->data);
    g_list_free_full(before, gst_object_unref);
    return is_one_gone;
}

GstDeviceProvider* watched = nullptr;

void keep_watching()
{
    if (watched || !gst_is_initialized())
        return;
    GstDeviceProvider* provider = gst_device_provider_factory_get_by_name("pipewiredeviceprovider");
    if (provider && gst_device_provider_start(provider)) // PipeWire may not run yet
        watched = provider;
}

gboolean forget_lost_devices()
{
    if (!watched || !has_lost_device(watched))
        return false;
    show_microphone(watched);
    return true;
}

void offer(JSCContext* context, const char* name, GCallback callback, GType result)
{
    g_autoptr(JSCValue) function =
        jsc_value_new_functionv(context, nullptr, callback, nullptr, nullptr, result, 0, nullptr);
    jsc_context_set_value(context, name, function);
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
    offer(context, "yornKeepWatchingDevices", G_CALLBACK(keep_watching), G_TYPE_NONE);
    offer(context, "yornForgetLostDevices", G_CALLBACK(forget_lost_devices), G_TYPE_BOOLEAN);
}

} // namespace

extern "C" G_MODULE_EXPORT void webkit_web_extension_initialize(WebKitWebExtension*)
{
    std::thread(end_when_too_large).detach();
    g_signal_connect(webkit_script_world_get_default(), "window-object-cleared", G_CALLBACK(on_new_page), nullptr);
}
