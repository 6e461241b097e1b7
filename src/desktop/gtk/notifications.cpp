#include "desktop/gtk/notifications.hpp"

#include "base/log.hpp"
#include "base/text.hpp"
#include "desktop/gtk/activation.hpp"
#include "runtime/wait.hpp"

namespace orvane_yorn::desktop {
namespace {

constexpr char service[] = "org.freedesktop.Notifications";
constexpr char service_path[] = "/org/freedesktop/Notifications";

std::string text_or_empty(const char* text)
{
    constexpr std::size_t more_than_any_desktop_shows = 1000;
    return text ? cut_chars(valid_utf8(text), more_than_any_desktop_shows) : "";
}

bool reads_markup(GVariant* capabilities)
{
    g_autofree const char** names = nullptr;
    if (capabilities)
        g_variant_get(capabilities, "(^a&s)", &names);
    for (const char** name = names; name && *name; ++name)
        if (std::string_view(*name) == "body-markup")
            return true;
    return false;
}

GVariant* icon()
{
    Ref<GdkPixbuf> image(gdk_pixbuf_new_from_resource_at_scale("/resources/icons/icon.png", 64, 64, true, nullptr));
    if (!image)
        return nullptr;
    g_autoptr(GBytes) pixels = gdk_pixbuf_read_pixel_bytes(image);
    return g_variant_new("(iiibii@ay)", gdk_pixbuf_get_width(image), gdk_pixbuf_get_height(image),
                         gdk_pixbuf_get_rowstride(image), gdk_pixbuf_get_has_alpha(image),
                         gdk_pixbuf_get_bits_per_sample(image), gdk_pixbuf_get_n_channels(image),
                         g_variant_new_from_bytes(G_VARIANT_TYPE_BYTESTRING, pixels, true));
}

} // namespace

Notifications::Notifications(std::function<void()> on_click)
    : on_click(std::move(on_click))
{
}

void Notifications::show(WebKitNotification* notification)
{
    tasks.spawn(send(text_or_empty(webkit_notification_get_title(notification)),
                     text_or_empty(webkit_notification_get_body(notification))));
    // Until then the web view and its page keep it. Not at once: the web view still notes that it is shown.
    Loop::here().post([it = Ref<WebKitNotification>(g_object_ref(notification))] { webkit_notification_close(it); });
}

Task<std::shared_ptr<GVariant>> Notifications::call(const char* method, GVariant* arguments)
{
    const Ref<GAsyncResult> answer = co_await gio([&](GCancellable* stop, GAsyncReadyCallback finish, gpointer data) {
        g_dbus_connection_call(bus, service, service_path, service, method, arguments, nullptr, G_DBUS_CALL_FLAGS_NONE,
                               5000, stop, finish, data);
    });
    Failure failure;
    std::shared_ptr<GVariant> reply(g_dbus_connection_call_finish(bus, answer, failure.slot()),
                                    [](GVariant* it) { it ? g_variant_unref(it) : void(); });
    // A desktop without such a service would fill the log, with two lines for each message.
    if (!std::exchange(has_failed, !reply) && !reply)
        log::warn("[notifications] {}", failure.text());
    co_return reply;
}

Task<> Notifications::send(std::string title, std::string body)
{
    if (!bus) {
        const Ref<GAsyncResult> answer =
            co_await gio([](GCancellable* stop, GAsyncReadyCallback finish, gpointer data) {
                g_bus_get(G_BUS_TYPE_SESSION, stop, finish, data);
            });
        bus = Ref<GDBusConnection>(g_bus_get_finish(answer, nullptr));
        if (!bus)
            co_return;
        auto clicked = [](GDBusConnection*, const char*, const char*, const char*, const char* signal, GVariant* values,
                          gpointer self) {
            std::uint32_t id = 0;
            const char* detail = "";
            auto& it = *static_cast<Notifications*>(self);
            if (g_variant_is_of_type(values, G_VARIANT_TYPE("(us)")))
                g_variant_get(values, "(u&s)", &id, &detail);
            if (!it.shown.contains(id))
                return;
            const bool is_token = std::string_view(signal) == "ActivationToken"; // comes first
            note_outside_click(is_token ? detail : "");
            if (!is_token)
                it.on_click();
        };
        for (const char* signal : {"ActivationToken", "ActionInvoked"})
            g_dbus_connection_signal_subscribe(bus, service, service, signal, service_path, nullptr,
                                               G_DBUS_SIGNAL_FLAGS_NONE, clicked, this, nullptr);
    }
    // Asked each time: another program may have taken over the service.
    if (reads_markup((co_await call("GetCapabilities", nullptr)).get()))
        body = take_text(g_markup_escape_text(body.c_str(), -1));

    GVariantBuilder hints;
    g_variant_builder_init(&hints, G_VARIANT_TYPE_VARDICT);
    g_variant_builder_add(&hints, "{sv}", "desktop-entry", g_variant_new_string("orvane-yorn-handler"));
    if (GVariant* image = icon())
        g_variant_builder_add(&hints, "{sv}", "image-data", image);
    // Most desktops take a click anywhere. Some show a button instead, and only if it has a name: GTK's own word.
    const std::string open = replace_all(g_dgettext("gtk30", "_Open"), "_", "");
    const char* actions[] = {"default", open.c_str(), nullptr};
    const std::shared_ptr<GVariant> reply = co_await call(
        "Notify",
        g_variant_new("(susss^asa{sv}i)", "Orvane Yorn", 0, "", title.c_str(), body.c_str(), actions, &hints, -1));
    std::uint32_t id = 0;
    if (reply)
        g_variant_get(reply.get(), "(u)", &id);
    shown.insert(id);
}

} // namespace orvane_yorn::desktop
