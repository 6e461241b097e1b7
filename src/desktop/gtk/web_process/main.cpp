// Loaded by the web view's own process, for a fault of GStreamer's PipeWire plugin: where its watch for devices ends
// while a camera is open or devices still come and go, the process crashes. The web view ends it whenever any device
// appears or goes, be it a headset, and with a desktop portal also before it opens a camera. So the page begins it once
// more, before its first look at devices, and it never ends.
#include <gst/gst.h>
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

void on_new_page(WebKitScriptWorld* world, WebKitWebPage*, WebKitFrame* frame)
{
    if (!webkit_frame_is_main_frame(frame))
        return;
    g_autoptr(JSCContext) context = webkit_frame_get_js_context_for_script_world(frame, world);
    g_autoptr(JSCValue) function =
        jsc_value_new_functionv(context, nullptr, keep_watching, nullptr, nullptr, G_TYPE_NONE, 0, nullptr);
    jsc_context_set_value(context, "yornKeepWatchingDevices", function);
}

} // namespace

extern "C" G_MODULE_EXPORT void webkit_web_extension_initialize(WebKitWebExtension*)
{
    g_signal_connect(webkit_script_world_get_default(), "window-object-cleared", G_CALLBACK(on_new_page), nullptr);
}
